/**
 * Two lookup tables turn a fertiliser's nitrogen category and register kind into Czech labels; a
 * code missing from its table gives undefined.
 */
const nitrogenCategories = new Map([
  ['1', 'Nedusíkaté hnojivo'],
  ['2', 'Minerální hnojivo'],
  ['3', 'Hnojivo s rychle uvol. dusíkem'],
  ['4', 'Hnojivo s pomalu uvol. dusíkem'],
  ['5', 'Upravený kal'],
  ['6', 'Rostlinný zbytek'],
])

const registerKinds = new Map([
  ['HS', 'hnojiva statková'],
  ['HD', 'registrovaná hnojiva'],
  ['HM', 'hlavní hnojiva'],
  ['HO', 'odhlášená hnojiva'],
  ['HV', 'vzájemně uznaná'],
  ['HE', 'hnojiva ES'],
])

/** Codes of the ministry's register of fertilisers, which is called so. */
export const RHN_GHN01D = {
  // The map's keys are strings, so the number 2 has to become '2' to be found.
  getKAT_NLabel: (code: string | number): string | undefined => nitrogenCategories.get(String(code)),
  getMDLabel: (code: string): string | undefined => registerKinds.get(code),
}
