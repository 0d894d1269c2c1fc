const ranges: Readonly<Record<string, readonly [least: number, most: number]>> = {
  NDMI: [-0.2, 0.6],
  NDWI: [-0.2, 0.6],
  LAI: [0, 6],
  CCC: [0, 3],
  CWC: [0, 0.4],
}

/** The values of an index between which crops differ: its colours run from the one to the other. */
export const shownRange = (layer: string): readonly [least: number, most: number] => ranges[layer] ?? [0, 1]
