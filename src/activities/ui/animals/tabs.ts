/** Which tab of the animals was looked at last; it is kept until the program is closed. */
export const SELECTED_TAB = 'selectedTabFieldsAnimals'
export const OVERVIEW_TAB = 'animals-overview'
export const PASTURES_TAB = 'pastures-list'
