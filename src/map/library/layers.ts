/*
 * Builds, once at load, the table of pictures that can be laid over the map. Service addresses are
 * put together first, then `row` and `satellite` turn them into entries. The order of the table
 * carries meaning: `LayersControl` makes one overlay slot per entry and finds it again through
 * `getLayerIndex`, so moving an entry changes what covers what. `l` gives the same objects by
 * name.
 */
import { publicSettings } from '../../platform/data.ts'
import { CUZK_WMS, EAGRI_WMS, EOX_TILES, SENTINEL_HUB } from '../data/tileServices.ts'
import { sentinelTiles } from './wmsTiles.ts'

/**
 * An entry with `imageMapType` makes its own tiles; for one without it, `LayersControl` hands the
 * whole entry to `wmsTiles`.
 */
export interface Layer {
  /**
   * Has to be unique: of two equal names `l` would keep the later entry, while `getLayerIndex`
   * would find the slot of the earlier one.
   */
  name: string
  /** Key of the switch's text. */
  label: string
  /** Empty for rows that the map screen draws itself. */
  wmsUrl: string
  /**
   * Names on the service, joined by commas without blanks when several make one picture, as in
   * 'OPVZ_POVRCH,POLDRY'.
   */
  layers: string
  service?: string
  opacity?: number
  width?: number
  height?: number
  /** Offered to administrators only. */
  adminOnly?: boolean
  /**
   * Called once, when the control registers the entry; showing and hiding reuse the tiles it
   * returned.
   */
  imageMapType?: (map: google.maps.Map) => google.maps.ImageMapType
}

const { sentinelInstance } = publicSettings
/**
 * An empty instance comes through `&&` as it is, so no address lacking its last part is made. The
 * satellite entries stay in the table even then, which keeps the slots of the others unchanged.
 */
const sentinel = sentinelInstance && `${SENTINEL_HUB}/ogc/wms/${sentinelInstance}`
/**
 * Nothing separates base and file name here, so `EAGRI_WMS` must bring its own slash; the other
 * two bases get theirs in the template.
 */
const blocks = `${EAGRI_WMS}public_DPB_PB_OPV.fcgi`
const zones = `${EAGRI_WMS}public_zp.fcgi`
const lpis = `${EAGRI_WMS}plpis.fcgi`
const erosion = `${EAGRI_WMS}public_eroze.fcgi`
const districts = `${CUZK_WMS}/wms/local-dg-wms.asp`
const parcels = `${CUZK_WMS}/wms/wms.asp`
/**
 * Entries without an address still take a slot and count in the indexes.
 */
const none = ''

/**
 * `opacity` becomes a key only when it is given and not 0; otherwise the spread adds nothing.
 */
const row = (name: string, label: string, wmsUrl: string, layers: string, opacity?: number): Layer => ({
  name,
  label,
  wmsUrl,
  layers,
  ...(opacity && { opacity }),
})

const satellite = (name: string, label: string, layer: string): Layer => ({
  ...row(name, label, sentinel, layer),
  adminOnly: true,
  // Replaces the default tiles, so the address and layer name are passed on here as well as kept
  // in the entry.
  imageMapType: map => sentinelTiles(map, sentinel, layer),
})

/** A row's place is the slot of its overlay: an upper one lies under those after it. */
const array: readonly Layer[] = [
  satellite('SH_AGRICULTURE', 'packages.ui-map-lib.controls.Layers.shAgriculture', 'AGRICULTURE'),
  satellite('SH_NDVI', 'packages.ui-map-lib.controls.Layers.shNdvi', 'NDVI'),
  satellite('SH_RE_NDVI', 'packages.ui-map-lib.controls.Layers.shReNdvi', 'RE-NDVI'),
  row('KN_SENTINEL', 'packages.ui-map-lib.controls.Layers.knSentinel', EOX_TILES, 's2cloudless'),
  row('LPIS_AZZP', 'packages.ui-map-lib.controls.Layers.lpisAzzp', none, ''),
  row(
    'LPIS_LAND_AREAS',
    'packages.ui-map-lib.controls.Layers.lpisLandAreas',
    blocks,
    'DPB_UCINNE,DPB_UCINNE_KOD,DPB_CTVERCE',
  ),
  row('LPIS_OWN_LAND_AREAS', 'packages.ui-map-lib.controls.Layers.lpisOwnLandAreas', none, ''),
  row('FIELDS_GROUPS', 'packages.ui-map-lib.controls.Layers.fieldsGroups', none, ''),
  row('LPIS_OPVZ_POVRCH', 'packages.ui-map-lib.controls.Layers.lpisOpvzPovrch', zones, 'OPVZ_POVRCH,POLDRY'),
  row(
    'LPIS_SVAZITE_POZEMKY_UKZUZ',
    'packages.ui-map-lib.controls.Layers.lpisSvazitePozemkyUkzuz',
    zones,
    'SVAZITE_POZEMKY_UKZUZ',
    0.65,
  ),
  row('LPIS_TYPES', 'packages.ui-map-lib.controls.Layers.lpisTypes', blocks, 'DPB_KUL'),
  row(
    'LPIS_APL_PASMA',
    'packages.ui-map-lib.controls.Layers.lpisAplPasma',
    lpis,
    'LPIS_FB_APL_PASMA_WMS,LPIS_FB_APL_PASMA_TEXT_WMS',
  ),
  row('LPIS_BPEJ_NIT', 'packages.ui-map-lib.controls.Layers.lpisBpejNit', lpis, 'BPEJ_AP_NIT_WMS,BPEJ_AP_NIT_TEXT_WMS'),
  row('LPIS_BPEJ_SAND', 'packages.ui-map-lib.controls.Layers.lpisBpejSand', lpis, 'BPEJ_PISCITE_WMS'),
  row('LPIS_BPEJ', 'packages.ui-map-lib.controls.Layers.lpisBpej', lpis, 'BPEJ_WMS'),
  row('NLPIS_EROSION_1', 'packages.ui-map-lib.controls.Layers.nlpisErosion1', erosion, 'EROZE_REDESIGN', 0.7),
  row('LPIS_EROSION_1', 'packages.ui-map-lib.controls.Layers.lpisErosion1', erosion, 'DELICI_LINIE_VUMOP,DPB_EROZE'),
  row('LPIS_BPEJ_EROSION', 'packages.ui-map-lib.controls.Layers.lpisBpejErosion', lpis, 'BPEJ_OHRER_WMS'),
  row(
    'LPIS_EROSION_CONTOURS5',
    'packages.ui-map-lib.controls.Layers.lpisErosionContours',
    erosion,
    'VRSTEVNICE_5M_,VRSTEVNICE_5M_POPIS',
  ),
  row('LPIS_BPEJ_WET', 'packages.ui-map-lib.controls.Layers.lpisBpejWet', lpis, 'BPEJ_MOKR_WMS'),
  row('LPIS_BPEJ_YIELD', 'packages.ui-map-lib.controls.Layers.lpisBpejYield', lpis, 'VYNOSOVE_HLADINY_DPB_WMS'),
  row('LPIS_EROSION', 'packages.ui-map-lib.controls.Layers.lpisErosion', lpis, 'EROZE_09_8_HR,EROZE_OHROZENOST_8'),
  row(
    'LPIS_CONTOURS',
    'packages.ui-map-lib.controls.Layers.lpisContours',
    lpis,
    'VRSTEVNICE_2M_V2,VRSTEVNICE_2M_V2_POPIS',
  ),
  row(
    'LPIS_CONTOURS5',
    'packages.ui-map-lib.controls.Layers.lpisContours5',
    lpis,
    'VRSTEVNICE_5M_V2,VRSTEVNICE_5M_V2_POPIS',
  ),
  row('LPIS_WATERS', 'packages.ui-map-lib.controls.Layers.lpisWaters', lpis, 'VODSTVO_BUFF_12_WMS'),
  row('KN_DISTRICTS', 'packages.ui-map-lib.controls.Layers.knDistricts', districts, 'DG.KatastralniUzemi'),
  row('KN_PARCELS', 'packages.ui-map-lib.controls.Layers.knParcels', parcels, 'hranice_parcel_barevne'),
  row('KN_PARCELS_NUMBERS', 'packages.ui-map-lib.controls.Layers.knParcelsNumbers', parcels, 'parcelni_cisla'),
  row('KN_NONDIGITIZED_PARCELS', 'packages.ui-map-lib.controls.Layers.knNondigitizedParcels', parcels, 'RST_PK'),
  row('KN_PARCELS_PARCELS', 'packages.ui-map-lib.controls.Layers.knParcelsParcels', none, ''),
]

/** Pictures that can be laid over the map. */
export const Layers = {
  array,
  l: Object.fromEntries(array.map(layer => [layer.name, layer])) as Readonly<Record<string, Layer>>,
  // Counts from 0, so 'SH_NDVI' gives 1. An unknown name gives -1, which is no slot;
  // `LayersControl` checks that it knows the name before it asks.
  getLayerIndex: (name: string): number => array.findIndex(layer => layer.name === name),
}
