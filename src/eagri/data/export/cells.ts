/*
 * Turns the products of an application into labelled texts for a table. Each cell is made by one
 * of three helpers, for text, numbers and yes or no, so that numbers are formatted and marked the
 * same way everywhere. The order of the cells is that of the columns. `modeOf` does the like for
 * the letter that says how a work was carried out.
 */
import { ApplicationTypes } from '../../../activities/data/tables/applicationTypes.ts'
import { toLocaleString } from '../../../core/data/formatting.ts'
import { t, textTable } from '../../../platform/data.ts'
import type { PFFertilizer, PFPlantProtection } from './importerApi.ts'

/** What is shown of a product that will be reported. */
export interface Cell {
  heading: string
  text: string
  /**
   * Set by `counted` alone; a cell without it is plain text.
   */
  isNumber?: boolean
}

const header = textTable('packages.ui-vue-components.components.ImportPF.headers.', [
  'id',
  'type',
  'name',
  'dose',
  'unit',
  'categoryN',
  'organic',
  'targetOrganism',
  'targetOrganismId',
  'efficient',
])
/**
 * The names are the keys of `PFFertilizer` too, which lets `fertilizerCells` use one list for both
 * heading and value.
 */
const element = textTable('common.chemicalElements.', ['n', 'p', 'k', 'ca', 'mg', 's'])

const said = (heading: string, value: string): Cell => ({ heading, text: value })
const counted = (heading: string, value: number): Cell => ({ heading, text: toLocaleString(value), isNumber: true })
/** Registers say yes in three ways. */
const answered = (heading: string, value: unknown): Cell =>
  said(heading, value === 'A' || value === '1' || value === 1 ? t('common.yes') : t('common.no'))

/**
 * The number and order of cells is the same for each product, so that several fit under one
 * heading.
 */
export const fertilizerCells = (product: PFFertilizer): Cell[] => [
  said(header('id'), product.id),
  said(header('type'), product.type),
  said(header('name'), product.name),
  counted(header('dose'), product.dose),
  said(header('unit'), product.unit),
  ...(['n', 'p', 'k', 'ca', 'mg', 's'] as const).map(each => counted(`${element(each)} (%)`, product[each])),
  said(header('categoryN'), product.category_n),
  answered(header('organic'), product.organic),
]

/**
 * Takes all products together because the column of codes must be there for all of them or for
 * none.
 */
export function protectionCells(products: readonly PFPlantProtection[]): Cell[][] {
  // where the register knows organisms by their names alone, a code would say the same once more
  const hasCodes = products.some(({ target_organism: name, target_organism_id: code }) => code !== '' && code !== name)
  // With a code equal to the name, or an empty one for an organism that was typed in, the column
  // is left out; a single differing code brings it in for every row.
  return products.map(product => [
    said(header('id'), product.id),
    said(header('name'), product.name),
    counted(header('dose'), product.dose),
    said(header('unit'), product.unit),
    said(header('targetOrganism'), product.target_organism),
    ...(hasCodes ? [said(header('targetOrganismId'), product.target_organism_id)] : []),
    answered(header('efficient'), product.efficient),
  ])
}

const nameOfMode = textTable('common.applicationTypes.', ['own', 'air', 'service'])
/**
 * Keyed by the letters that a work stores. The type promises an entry for any string, but other
 * letters give undefined.
 */
const modes: Readonly<Record<string, Parameters<typeof nameOfMode>[0]>> = {
  [ApplicationTypes.OWN]: 'own',
  [ApplicationTypes.AIR]: 'air',
  [ApplicationTypes.SERVICE]: 'service',
}
/**
 * An unknown letter gives an empty text instead of failing.
 */
export function modeOf(type: string): string {
  const mode = modes[type]
  return mode ? nameOfMode(mode) : ''
}
