/** What a field crop is grown for, where the limits depend on it. */
export interface NitroAnswers {
  /** Winter wheat for feed. */
  q_105_108?: boolean | null
  /** Spring barley for feed. */
  q_96?: boolean | null
  /** Early potatoes. */
  q_1_430?: boolean | null
}

/**
 * The three limits belong to yield levels 1 to 3, and in the tables below they rise with the
 * level.
 */
interface Limits {
  readonly crop_ids: readonly string[]
  readonly limit_1: number
  readonly limit_2: number
  readonly limit_3: number
}

/**
 * The answers tell apart rows that share their crops: 105 and 108 stand both in a row with
 * `q_105_108` false, starting at 170, and in one with true, starting at 160. The ids alone can't
 * choose between them.
 */
export interface NamedLimits extends Limits, Readonly<NitroAnswers> {
  readonly crop_name: string
}

/**
 * Takes the limits in order of yield level, lowest level first; swapped numbers would still
 * compile.
 */
const levels = (crop_ids: readonly string[], limit_1: number, limit_2: number, limit_3: number): Limits => ({
  crop_ids,
  limit_1,
  limit_2,
  limit_3,
})

/**
 * The tuple type demands exactly three limits, which the spread hands on to `levels`. Without
 * `grownFor` the row has no answer keys at all, which differs from an answer of false.
 */
const crop = (
  crop_name: string,
  crop_ids: readonly string[],
  limits: readonly [number, number, number],
  grownFor: NitroAnswers = {},
): NamedLimits => ({ crop_name, ...levels(crop_ids, ...limits), ...grownFor })

/**
 * Both ends are included, and the ids are texts like the others in the tables: `every(453, 461)`
 * gives the nine from '453' to '461'.
 */
const every = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, i) => String(first + i))

/** Main field crops. The first row that fits holds, in each of these tables. */
const appendix3tab4: readonly NamedLimits[] = [
  crop('Pšenice ozimá potravinářská', ['105', '108'], [170, 200, 230], { q_105_108: false }),
  crop('Pšenice ozimá krmná', ['105', '108'], [160, 180, 200], { q_105_108: true }),
  crop('Pšenice jarní', ['104', '107', '106', '114'], [100, 130, 145]),
  crop('Žito', ['111', '112', '449'], [100, 120, 140]),
  crop('Ječmen ozimý', ['97', '98'], [130, 150, 170]),
  crop('Ječmen jarní sladovnický', ['96'], [90, 110, 130], { q_96: false }),
  crop('Ječmen jarní krmný', ['96'], [110, 130, 150], { q_96: true }),
  crop('Oves', ['100', '101'], [100, 110, 130]),
  crop('Tritikale', ['109', '110'], [120, 140, 160]),
  crop('Kukuřice na zrno', ['434'], [190, 220, 240]),
  crop('Kukuřice na siláž', ['433'], [190, 220, 240]),
  crop('Brambory rané', ['1', '430'], [100, 130, 160], { q_1_430: true }),
  crop('Brambory sadbové', ['421'], [100, 125, 150]),
  crop('Brambory ostatní', ['1', '430'], [140, 170, 190], { q_1_430: false }),
  crop('Cukrovka', ['2'], [170, 190, 210]),
  crop('Krmná řepa', ['3'], [100, 130, 150]),
  crop('Slunečnice', ['147', '262'], [100, 110, 130]),
  crop('Mák', ['259'], [80, 100, 120]),
  crop('Hořčice', ['250', '252'], [70, 80, 90]),
  crop('Len', ['255', '256'], [70, 80, 90]),
]

/** One limit at every yield level. */
const appendix3tab5: readonly { crop_name: string; crop_ids: readonly string[]; limit: number }[] = [
  { crop_name: 'Řepka', crop_ids: ['260', '261'], limit: 230 },
  { crop_name: 'Luskoviny', crop_ids: ['363', '364', '366', '367', '419', '432'], limit: 40 },
  { crop_name: 'Jetel, vojtěška', crop_ids: ['72', '73', '74', '75', '76', '93', '94', '91'], limit: 40 },
  {
    crop_name: 'Trávy na orné půdě',
    crop_ids: [...every(315, 351), '424', '425', '426', '443', ...every(453, 461), '471'],
    limit: 200,
  },
  { crop_name: 'Trvalé travní porosty', crop_ids: [], limit: 160 },
  { crop_name: 'Jahody', crop_ids: [''], limit: 100 },
]

/** Vegetables, fruit, herbs and other crops. */
const appendix3tab6: readonly Limits[] = [
  levels(['352'], 180, 260, 320),
  levels(['354'], 145, 220, 260),
  levels(['355'], 100, 145, 175),
  levels(['356'], 135, 200, 245),
  levels(['357', '358', '414'], 110, 160, 195),
  levels(['416'], 90, 130, 155),
  levels(['359'], 110, 170, 200),
  levels(['223', '361', '362'], 140, 150, 160),
  levels(['68', '419', '364', '363', '167'], 75, 110, 130),
  levels(['154', '366', '367', '417', '69'], 45, 70, 80),
  levels(['204', '368'], 60, 100, 180),
  levels(['370'], 130, 190, 230),
  levels(['371'], 145, 215, 260),
  levels(['369'], 130, 195, 235),
  levels(['353'], 120, 180, 215),
  levels(['18'], 60, 95, 110),
  levels(['376'], 80, 120, 145),
  levels(['373'], 130, 190, 230),
  levels(['375'], 170, 250, 300),
  levels(['377'], 100, 160, 190),
  levels(['380'], 145, 220, 260),
  levels(['381', '382'], 130, 200, 240),
  levels(['383'], 145, 220, 260),
  levels(['384'], 160, 245, 295),
  levels(['192', '385', '386'], 150, 225, 270),
  levels(['388'], 100, 145, 170),
  levels(['389'], 70, 105, 125),
  levels(['390'], 145, 220, 260),
  levels(['391'], 160, 240, 280),
  levels(['392', '393'], 110, 160, 195),
  levels(['394', '50'], 150, 225, 270),
  levels(['10', '395'], 100, 155, 185),
  levels(['396'], 70, 110, 130),
  levels(['397'], 90, 135, 160),
  levels(['445'], 125, 185, 220),
  levels(['359', '384', '397', '399', '400', '401'], 100, 150, 180),
  levels(['402', '465'], 125, 190, 225),
  levels(['405', '406', '407', '408', '466', '470'], 100, 150, 180),
  levels(['411'], 210, 300, 360),
  levels(['412'], 170, 260, 310),
  levels(['413'], 130, 195, 230),
]

/**
 * Yield level of land by its soil-ecological code: the first digit is the climatic region, the next two are the main
 * soil unit.
 */
function appendix3tab1getYieldLevelByBpejCode(code: string | null | undefined): 1 | 2 | 3 | undefined {
  // Without a code there is no level, which callers must tell apart from the middle level 2 at the
  // end.
  if (!code) return undefined
  const region = Number(code.slice(0, 1))
  // `Number` drops a leading zero, so '06' is soil 6. Characters after the third are not read.
  const soil = Number(code.slice(1, 3))
  // A bare number is one soil unit, a pair is a range with both ends in it. The brackets matter:
  // `[1, 3]` takes in 2, while `1, 3` would not.
  const soilIn = (...ranges: (number | readonly [number, number])[]) =>
    ranges.some(range => (typeof range === 'number' ? soil === range : soil >= range[0] && soil <= range[1]))

  // No code can meet a test for level 1 and one for level 3: this one needs region 8 or more,
  // those need 5 or less, and the soils of the next line occur in none of them. A changed range
  // should keep it so, or the order of the lines starts to decide.
  if (region >= 8 && soilIn(18, 20, 22, 64, [34, 38], [48, 58])) return 1
  // These soils give level 1 in every region.
  if (soilIn([39, 41], [65, 78])) return 1
  // A code that begins with 506 has region 5 and soil 6, so its level is 3; one that begins with
  // 606 passes all the tests and ends at 2.
  if (region <= 5 && soilIn([1, 3], [6, 15])) return 3
  // Regions 0 and 1 are left out here, unlike in the next test, which takes in all up to 3.
  if ((region === 2 || region === 3) && soilIn(19, 24, 25, 42, 43)) return 3
  if (region <= 3 && soilIn(56, 57, 60, 61)) return 3
  // Soils 58 and 59 count in region 3 alone. A code beginning with 358 gives 3, one with 258 gives
  // 2, and one with 858 has already left with 1.
  if (region === 3 && soilIn(58, 59)) return 3
  // Whatever no test has claimed is of the middle level, such as soils 4 and 5 in any region.
  return 2
}

/** Limits of nitrogen in kg per hectare and year: appendix 3 of the nitrate action programme of 2016. */
export const Nitro2016Data = { appendix3tab4, appendix3tab5, appendix3tab6, appendix3tab1getYieldLevelByBpejCode }
