/*
 * Pins down which days a sown crop is expected to get on a field, and what becomes of the crops
 * that are recorded there. The first table asks `daysOfSown` about one sowing; the rest goes
 * through `correctedCrop`, which is given the sowing as it was, the sowing as it is now, the
 * records of the field and sometimes its harvests. From the middle on, crops are written as short
 * strings: `told` and `sowingOf` make records and sowings of them, and `changesIn` turns the
 * result back into a string, so that a case fits into a row.
 */
import { expect, test } from 'vitest'
import { dayOf } from '../../core/data/dates.ts'
import { daysOfSown } from './daysOfSown.ts'
import { correctedCrop } from './sownCrop.ts'

/**
 * A time without a zone is read as local, like the midnights that `grown` makes, so sowing and
 * records meet on the same calendar day wherever the tests run.
 */
const wheat = { day: new Date('2026-09-25T14:00'), crop_id: 'wheat', crop_name: 'Pšenice ozimá' }
/**
 * Without `to` the record has no `valid_to` at all, which stands for a crop whose end nobody
 * knows.
 */
const grown = (crop_id: string, from: string, to?: string) => ({
  crop_id,
  valid_from: new Date(`${from}T00:00`),
  ...(to && { valid_to: new Date(`${to}T00:00`) }),
})

// The same wheat of 25 September against different records. On a free field it gets the days until
// 31 August of the next year. Where barley is recorded until 31 December it begins the day after,
// on 1 January, and still ends in August. Undefined is expected where the wheat is on record
// already, as grown or as planned, and where grass without an end leaves no day free.
test.each([
  ['a free field', [], '2026-09-25 2027-08-31'],
  ['harvested before', [grown('barley', '2026-01-01', '2026-08-31')], '2026-09-25 2027-08-31'],
  [
    'barley holds the field to the end of its year',
    [grown('barley', '2026-01-01', '2026-12-31')],
    '2027-01-01 2027-08-31',
  ],
  [
    'after winter wheat that is recorded to the end of its year',
    [grown('wheat', '2026-01-01', '2026-12-31')],
    '2027-01-01 2027-08-31',
  ],
  ['recorded already, to be harvested earlier', [grown('wheat', '2026-09-20', '2027-07-31')], undefined],
  ['planned already', [grown('wheat', '2027-01-01', '2027-12-31')], undefined],
  ['another crop is planned', [grown('433', '2027-04-01', '2027-12-31')], '2026-09-25 2027-08-31'],
  ['grass without an end', [grown('grass', '2024-01-01')], undefined],
])('winter wheat, %s', (_, recorded, days) => {
  const found = daysOfSown(wheat, recorded)
  // `found &&` lets undefined through, so that the rows which expect no days compare with
  // undefined itself and not with a string made of missing dates.
  expect(found && `${dayOf(found.valid_from)} ${dayOf(found.valid_to)}`).toBe(days)
})

/**
 * Two days before `wheat` and otherwise the same, so a row that goes from one to the other
 * corrects the day alone.
 */
const earlier = { ...wheat, day: new Date('2026-09-23T08:00') }
/**
 * Spread from `earlier`, so going from `wheat` to this one changes the crop and the day at once:
 * the expected days begin on the 23rd, not on the 25th.
 */
const barley = { ...earlier, crop_id: 'barley', crop_name: 'Ječmen ozimý' }
/**
 * What the sowing of `wheat` leaves on a free field, as the first row of the table above has it.
 */
const founded = grown('wheat', '2026-09-25', '2027-08-31')
const mustard = { day: new Date('2026-08-20T08:00'), crop_id: '250', crop_name: 'Hořčice bílá' }
const later = { ...wheat, day: new Date('2026-10-15T08:00') }
const spelt = { ...later, crop_id: 'spelt', crop_name: 'Špalda ozimá' }
/**
 * Begins on 12 October, three days before `later`: the record of a sowing that took several days,
 * of which `later` is only one.
 */
const sownOver = [grown('wheat', '2026-10-12', '2027-08-31')]
/**
 * Maize holds the field until the end of 2026, so the wheat's record begins on 1 January although
 * it was sown on 25 September. The correction has to find it all the same.
 */
const afterMaize = [grown('maize', '2026-04-01', '2026-12-31'), grown('wheat', '2027-01-01', '2027-08-31')]
// Each row is a sowing before and after its correction; undefined before means it is new on this
// field, undefined after that it has left it. A start that moves keeps an end that somebody has
// recorded: 20 July stays when the sowing goes from the 25th to the 23rd. Where the end is open,
// 31 August is filled in. A record that begins on 1 September, 24 days ahead of the sowing, isn't
// taken for its own and stays, and neither does `sownOver` move when a later day of the same
// sowing does.
test.each([
  ['was on another field', wheat, undefined, [founded], 'wheat –'],
  ['was on this field after all', undefined, wheat, [], '– 2026-09-25 2027-08-31'],
  ['was on another field, behind what still held this one', wheat, undefined, afterMaize, 'wheat –'],
  ['was on another field, after the one of the days before', later, undefined, sownOver, 'wheat –'],
  ['was of another crop, after the one of the days before', later, spelt, sownOver, 'wheat 2026-10-15 2027-08-31'],
  [
    'was a day later, after the one of the days before',
    later,
    { ...later, day: new Date('2026-10-16T08:00') },
    sownOver,
    '',
  ],
  ['was two days earlier', wheat, earlier, [founded], 'wheat 2026-09-23 2027-08-31'],
  [
    'was two days earlier, of a crop that was harvested in July',
    wheat,
    earlier,
    [grown('wheat', '2026-09-25', '2027-07-20')],
    'wheat 2026-09-23 2027-07-20',
  ],
  ['was of another crop', wheat, barley, [founded], 'wheat 2026-09-23 2027-08-31'],
  ['was in August, of a crop that is gone by winter', wheat, mustard, [founded], 'wheat 2026-08-20 2026-12-31'],
  [
    'was two days earlier, of a crop that has no end yet',
    wheat,
    earlier,
    [grown('wheat', '2026-09-25')],
    'wheat 2026-09-23 2027-08-31',
  ],
  [
    'was after the day on which somebody had ended its crop',
    wheat,
    later,
    [grown('wheat', '2026-09-25', '2026-10-10')],
    'wheat 2026-10-15 2027-08-31',
  ],
  ['was on another field, where the crop was recorded by hand', wheat, undefined, [grown('wheat', '2026-09-01')], ''],
])('a sowing %s', (_, before, after, recorded, said) => {
  const found = correctedCrop(before, after, recorded as (typeof founded)[])
  const days = found?.days && `${dayOf(found.days.valid_from)} ${dayOf(found.days.valid_to)}`
  // Keeps three outcomes apart: an empty string where nothing is to change, "wheat –" where a
  // record is found that gets no days any more, and "– 2026-09-25 2027-08-31" where days are due
  // and no record exists yet.
  expect(found ? `${found.crop?.crop_id ?? '–'} ${days ?? '–'}` : '').toBe(said)
})

/**
 * The rows below use the keys, while the code under test gets the id and the name. Ids have to
 * differ from each other, as `nameOf` stops at the first match. Spelt has an id of the farm's own,
 * so that a row can show it recognised without a known one.
 */
const crops = {
  rape: ['260', 'Řepka ozimá'],
  wheat: ['105', 'Pšenice ozimá'],
  emmer: ['114', 'Pšenice dvouzrnka'],
  spelt: ['own', 'Špalda'],
  rye: ['112', 'Žito ozimé'],
  barley: ['96', 'Ječmen jarní'],
  oats: ['100', 'Oves setý'],
  peas: ['417', 'Hrách setý'],
  mixture: ['423', 'Obilní směska'],
  maize: ['433', 'Kukuřice'],
  silage: ['472', 'Kukuřice na siláž'],
  mustard: ['250', 'Hořčice bílá'],
  clover: ['72', 'Jetel luční'],
  currants: ['405', 'Rybíz'],
} as const
type Crop = keyof typeof crops
/**
 * "rape 2025-09-05 2026-08-31", without an end as well, and with its share of the field, the day of a known sowing, and how much
 * that was on.
 */
function told(text: string) {
  // Splits at single spaces, so a part that is left out still needs its space. "clover 2026-09-01
  // 1 2026-04-05" has two after the first date: the end becomes an empty string, `grown` leaves
  // `valid_to` out, and 1 is read as the share.
  const [crop, from, to, share, sown, sownShare] = text.split(' ') as [Crop, string, ...(string | undefined)[]]
  const [crop_id, crop_name] = crops[crop]
  // A part that isn't written adds no key. "wheat 2027-01-01 2027-08-31  2026-09-25 0.6" has no
  // `share`, but the day of its sowing and the 0.6 of the field that this was on.
  return {
    ...grown(crop_id, from, to),
    crop_name,
    ...(share && { share: Number(share) }),
    ...(sown && { sown: new Date(sown) }),
    ...(sownShare && { sownShare: Number(sownShare) }),
  }
}
/**
 * Reads the same strings as a sowing. `share` stands behind the spread, so a share within the text
 * gives way to the argument, even to a missing one.
 */
const sowingOf = (text: string, share?: number) => {
  const { valid_from, ...crop } = told(text)
  // Eight hours after midnight: "barley 2026-03-22" is sown at eight in the morning of the 22nd,
  // while records begin at midnight.
  return { ...crop, day: new Date(+valid_from + 8 * 3_600_000), share }
}
/**
 * Takes only the crop and the first date from the text, and lets the harvest begin and end at that
 * moment. Without a text there are no harvests, which is an empty list and not undefined.
 */
const reapedOn = (harvest?: string) =>
  (harvest ? [told(harvest)] : []).map(({ crop_id, valid_from }) => {
    return { cropId: crop_id, from_date: valid_from, to_date: valid_from }
  })
/**
 * Back from an id to the key that the rows use; an id that isn't in `crops`, or none, gives
 * undefined.
 */
const nameOf = (id?: string) => Object.entries(crops).find(([, [crop_id]]) => crop_id === id)?.[0]
const WINTER_RAPE = 'rape 2025-09-05 2026-08-31'
/**
 * Lasts to the end of the year, long after barley is ripe, so rows can tell whether something that
 * is sown in August or September ends it early or has to wait.
 */
const BARLEY_FOR_A_YEAR = 'barley 2026-03-01 2026-12-31'

// One new sowing meets one record. A crop that gives way ends the day before: barley sown on 22
// March leaves the rape until the 21st. If that rape is harvested in July after all, it keeps its
// days and the barley waits until 1 September. Clover under a cereal begins once the cereal is
// over, and cuts a barley that was entered for the year down to 31 August. What was only planned
// goes altogether. How long a record has stood counts too: wheat from 25 July ends for mustard on
// 10 August, but not yet for one on 1 August.
test.each<[what: string, sown: string, recorded: string, expected: string, harvest?: string]>([
  ['after rape that froze', 'barley 2026-03-22', WINTER_RAPE, '2026-03-22 2026-12-31, rape 2026-03-21'],
  ['after rape that has no end', 'barley 2026-03-22', 'rape 2025-09-05', '2026-03-22 2026-12-31, rape 2026-03-21'],
  [
    'after rape that froze, and was entered for its year',
    'barley 2026-03-22',
    'rape 2026-01-01 2026-12-31',
    '2026-03-22 2026-12-31, rape 2026-03-21',
  ],
  [
    'into rape that is harvested after all',
    'barley 2026-03-22',
    WINTER_RAPE,
    '2026-09-01 2026-12-31',
    'rape 2026-07-25',
  ],
  ['into gaps of the same crop', 'rape 2026-03-22', WINTER_RAPE, ''],
  ['under wheat', 'clover 2026-03-22', 'wheat 2025-09-20 2026-08-31', '2026-09-01 –'],
  ['under barley', 'clover 2026-04-05', BARLEY_FOR_A_YEAR, '2026-09-01 –, barley 2026-08-31'],
  ['under maize', 'clover 2026-06-05', 'maize 2026-04-20 2026-12-31', '2027-01-01 –'],
  ['before maize that is planned', 'clover 2026-04-05', 'maize 2028-04-20 2028-12-31', '2026-04-05 2028-04-19'],
  [
    'in place of what was planned for the year',
    'maize 2026-05-10',
    'barley 2026-01-01 2026-12-31',
    '2026-05-10 2026-12-31, barley is gone',
  ],
  [
    'in place of what was planned until August',
    'maize 2026-05-10',
    'peas 2026-01-01 2026-08-14',
    '2026-05-10 2026-12-31, peas is gone',
  ],
  [
    'in place of what was planned until September',
    'barley 2026-03-22',
    'maize 2026-01-01 2026-09-30',
    '2026-03-22 2026-12-31, maize is gone',
  ],
  ['as what is planned under another name', 'maize 2026-05-10', 'silage 2026-01-01 2026-12-31', ''],
  ['as a part of what is planned', 'barley 2026-03-22', 'mixture 2026-01-01 2026-08-14', ''],
  [
    'in place of a plan whose crop is harvested after all',
    'maize 2026-05-10',
    'barley 2026-01-01 2026-12-31',
    '',
    'barley 2026-07-25',
  ],
  ['over clover of this year', 'barley 2026-03-22', 'clover 2026-01-01 2026-09-30', ''],
  ['under a mixture that is planned', 'clover 2026-04-05', 'mixture 2026-01-01 2026-08-14', '2026-08-15 –'],
  ['as what is recorded under another name', 'maize 2026-05-15', 'silage 2026-04-20 2026-12-31', ''],
  ['beside what was sown the day before', 'maize 2026-04-21', 'barley 2026-04-20 2026-12-31', ''],
  ['after barley', 'mustard 2026-08-10', BARLEY_FOR_A_YEAR, '2026-08-10 2026-12-31, barley 2026-08-09'],
  ['after barley', 'clover 2026-08-10', BARLEY_FOR_A_YEAR, '2026-08-10 –, barley 2026-08-09'],
  ['under maize', 'mustard 2026-08-10', 'maize 2026-04-20 2026-12-31', ''],
  [
    'after maize for silage',
    'mustard 2026-08-25',
    'maize 2026-04-20 2026-12-31',
    '2026-08-25 2026-12-31, maize 2026-08-24',
    'maize 2026-08-20',
  ],
  [
    'after rape that slugs have eaten',
    'wheat 2026-09-28',
    'rape 2026-08-20 2027-08-31',
    '2026-09-28 2027-08-31, rape 2026-09-27',
  ],
  [
    'after rape that has not come up',
    'wheat 2026-09-15',
    'rape 2026-09-01 2027-08-31',
    '2026-09-15 2027-08-31, rape 2026-09-14',
  ],
  [
    'after a catch crop',
    'wheat 2026-09-28',
    'mustard 2026-08-10 2026-12-31',
    '2026-09-28 2027-08-31, mustard 2026-09-27',
  ],
  ['after barley that nobody has harvested yet', 'wheat 2026-09-28', BARLEY_FOR_A_YEAR, '2027-01-01 2027-08-31'],
  [
    'after barley that was harvested',
    'wheat 2026-09-28',
    BARLEY_FOR_A_YEAR,
    '2026-09-28 2027-08-31, barley 2026-09-27',
    'barley 2026-07-25',
  ],
  ['after maize whose land was divided', 'wheat 2026-10-08', 'maize 2026-10-02 2026-12-31', '2027-01-01 2027-08-31'],
  [
    'after barley whose land has grown',
    'rape 2026-08-25',
    'barley 2026-08-15 2026-12-31',
    '2026-08-25 2027-08-31, barley 2026-08-24',
  ],
  [
    'after wheat whose land has grown',
    'mustard 2026-08-10',
    'wheat 2026-07-25 2026-08-31',
    '2026-08-10 2026-12-31, wheat 2026-08-09',
  ],
  [
    'after wheat whose land has just grown',
    'mustard 2026-08-01',
    'wheat 2026-07-25 2026-08-31',
    '2026-09-01 2026-12-31',
  ],
  [
    'after rape whose land was divided',
    'barley 2026-03-18',
    'rape 2026-03-01 2026-08-31',
    '2026-03-18 2026-12-31, rape 2026-03-17',
  ],
  ['between currants', 'mustard 2026-08-15', 'currants 2026-01-01 2026-12-31', ''],
  ['between currants', 'mustard 2026-04-15', 'currants 2020-03-01 2026-10-31', '2026-11-01 2026-12-31'],
  ['after clover', 'maize 2026-05-05', 'clover 2025-04-01 2026-12-31', '2026-05-05 2026-12-31, clover 2026-05-04'],
  ['after clover that has no end', 'maize 2027-05-05', 'clover 2025-04-01', '2027-05-05 2027-12-31, clover 2027-05-04'],
  ['after clover', 'mustard 2026-08-15', 'clover 2025-04-01', '2026-08-15 2026-12-31, clover 2026-08-14'],
  [
    'after clover that had been under barley',
    'wheat 2026-10-01',
    'clover 2026-09-01  1 2026-04-05',
    '2026-10-01 2027-08-31, clover is gone',
  ],
  [
    'after clover that had been under barley',
    'maize 2027-05-05',
    'clover 2026-09-01  1 2026-04-05',
    '2027-05-05 2027-12-31, clover 2027-05-04',
  ],
  [
    'after barley, where the clover under it has failed',
    'mustard 2026-08-10',
    'clover 2026-09-01  1 2026-04-05',
    '2026-08-10 2026-12-31, clover is gone',
  ],
  ['over clover of the day before', 'barley 2026-03-21', 'clover 2026-09-01  1 2026-03-20', '2026-03-21 2026-08-31'],
  [
    'after clover that was to stand until autumn',
    'mustard 2026-08-15',
    'clover 2025-04-01 2026-10-31',
    '2026-08-15 2026-12-31, clover 2026-08-14',
  ],
])('%s: %s', (_, sown, recorded, expected, harvest) => {
  // Nothing is given as the former sowing, so each row is one that has just been written down, and
  // without a share it is on the whole field.
  expect(changesIn(correctedCrop(undefined, sowingOf(sown), [told(recorded)], reapedOn(harvest)))).toBe(expected)
})

const OF_AUTUMN = 'wheat 2026-10-05 2027-08-31'
/**
 * Goes through `reapedOn`, which needs no end.
 */
const REAPED = 'barley 2026-07-25'
// Here the records are later than the sowing, which has to fit in before them. Barley of 20 March
// gets the days until 9 August if mustard follows on the 10th, and mustard between barley and
// wheat ends the one and stops before the other. A fifth part in a record is the day on which it
// was really sown; without it the record may be a mere plan, and one for the next year is gone
// once wheat is sown in autumn, unless it is harvested later. Clover that stood under the new crop
// is put off to the day after its end.
test.each<[what: string, sown: string, recorded: string[], expected: string, harvest?: string]>([
  [
    'barley, before the mustard after it',
    'barley 2026-03-20',
    ['mustard 2026-08-10 2026-12-31'],
    '2026-03-20 2026-08-09',
  ],
  ['barley, before the wheat of autumn', 'barley 2026-03-20', [OF_AUTUMN], '2026-03-20 2026-10-04'],
  [
    'barley, before the rape and the wheat of autumn, each on a part',
    'barley 2026-03-20',
    ['rape 2026-08-25 2027-08-31 0.4 2026-08-25 0.4', 'wheat 2026-09-20 2027-08-31 0.6 2026-09-20 0.6'],
    '2026-03-20 2026-08-24',
  ],
  [
    'maize, where rape was sown on a part of the field before that is ripe',
    'maize 2026-04-25',
    ['rape 2026-08-25 2027-08-31 0.4 2026-08-25 0.4'],
    '',
  ],
  [
    'mustard, between both',
    'mustard 2026-08-10',
    [BARLEY_FOR_A_YEAR, OF_AUTUMN],
    '2026-08-10 2026-10-04, barley 2026-08-09',
  ],
  ['rape that froze', 'rape 2025-09-05', ['barley 2026-03-22 2026-12-31 1 2026-03-22'], '2025-09-05 2026-03-21'],
  ['barley that maize had been planned for', 'barley 2026-03-20', ['maize 2026-04-20 2026-12-31'], ''],
  [
    'mustard, before barley that was sown',
    'mustard 2026-09-05',
    ['barley 2027-03-20 2027-12-31 1 2027-03-20'],
    '2026-09-05 2027-03-19',
  ],
  ['clover, between currants', 'clover 2026-04-05', ['currants 2020-03-01'], ''],
  ['clover, before the wheat that it was ploughed for', 'clover 2025-08-10', [OF_AUTUMN], '2025-08-10 2026-10-04'],
  ['clover that was ploughed with its barley', 'clover 2026-04-05', ['barley 2026-03-20 2026-10-04', OF_AUTUMN], ''],
  ['barley, a day before maize', 'barley 2026-04-20', ['maize 2026-04-21 2026-12-31 1 2026-04-21'], ''],
  [
    'wheat that clover was sown under',
    'wheat 2025-10-05',
    ['clover 2026-03-20'],
    '2025-10-05 2026-08-31, then clover 2026-09-01 –',
  ],
  [
    'barley that clover was sown under',
    'barley 2026-03-20',
    ['clover 2026-04-05  1 2026-04-05'],
    '2026-03-20 2026-08-31, then clover 2026-09-01 –',
  ],
  [
    'barley over clover of the day before',
    'barley 2026-03-21',
    ['clover 2026-03-20  1 2026-03-20'],
    '2026-03-21 2026-08-31, then clover 2026-09-01 –',
  ],
  [
    'maize that clover was sown under',
    'maize 2026-04-20',
    ['clover 2026-06-05  1 2026-06-05'],
    '2026-04-20 2026-12-31, then clover 2027-01-01 –',
  ],
  [
    'barley in place of wheat that froze, and over clover',
    'barley 2026-03-20',
    ['wheat 2025-10-05 2026-08-31', 'clover 2026-09-01  1 2026-04-05'],
    '2026-03-20 2026-08-31, wheat 2026-03-19',
  ],
  [
    'barley that clover was under, which is ploughed by now',
    'barley 2026-03-20',
    ['clover 2026-04-05 2026-10-04 1 2026-04-05', OF_AUTUMN],
    '2026-03-20 2026-10-04, then clover is gone',
  ],
  ['mustard, before clover of the next spring', 'mustard 2026-09-05', ['clover 2027-04-01'], ''],
  ['barley, beside clover', 'barley 2026-03-20', ['clover 2026-03-20  0.1 2026-03-20'], ''],
  ['wheat, beside barley on a part', 'wheat 2026-09-25', ['barley 2026-10-05 2027-08-31 0.3'], ''],
  [
    'wheat, where barley was planned for the next year',
    'wheat 2026-09-25',
    ['barley 2027-01-01 2027-12-31'],
    '2026-09-25 2027-08-31, barley is gone',
  ],
  [
    'wheat, where barley was planned from March on',
    'wheat 2026-09-25',
    ['barley 2027-03-15 2027-08-15'],
    '2026-09-25 2027-08-31, barley is gone',
  ],
  [
    'wheat, where maize was planned from May on',
    'wheat 2026-09-25',
    ['maize 2027-05-01 2027-12-31'],
    '2026-09-25 2027-08-31, maize is gone',
  ],
  [
    'wheat, where another winter crop was planned for the next year',
    'wheat 2026-09-25',
    ['rape 2027-01-01 2027-12-31'],
    '2026-09-25 2027-08-31, rape is gone',
  ],
  [
    'rape, where another winter crop was planned until its harvest',
    'rape 2026-08-25',
    ['wheat 2027-01-01 2027-08-31'],
    '2026-08-25 2027-08-31, wheat is gone',
  ],
  [
    'wheat that was planned for the next year, behind barley that nobody has harvested yet',
    'wheat 2026-09-25',
    [BARLEY_FOR_A_YEAR, 'wheat 2027-01-01 2027-12-31'],
    '',
  ],
  [
    'more of the wheat that is on record behind barley',
    'wheat 2026-10-01',
    ['wheat 2027-01-01 2027-08-31  2026-09-25 0.6'],
    '',
  ],
  [
    'wheat that is planned for the year after the next one, too',
    'wheat 2026-09-25',
    ['wheat 2028-01-01 2028-12-31'],
    '2026-09-25 2027-08-31',
  ],
  [
    'emmer, whose name doesn’t say that it is a winter crop',
    'emmer 2026-09-25',
    ['barley 2027-03-15 2027-08-15'],
    '2026-09-25 2027-08-31, barley is gone',
  ],
  [
    'spelt, by a name of the farm’s own',
    'spelt 2026-09-25',
    ['barley 2027-01-01 2027-12-31'],
    '2026-09-25 2027-08-31, barley is gone',
  ],
  ['rye, which is mown green for maize', 'rye 2026-09-25', ['maize 2027-05-10 2027-12-31'], ''],
  ['rye, where maize is planned for the year', 'rye 2026-09-25', ['maize 2027-01-01 2027-12-31'], ''],
  [
    'wheat, before mustard that is planned after it',
    'wheat 2026-09-25',
    ['mustard 2027-08-10 2027-12-31'],
    '2026-09-25 2027-08-09',
  ],
  [
    'wheat in place of a plan whose crop is harvested after all',
    'wheat 2026-09-25',
    ['barley 2027-01-01 2027-12-31'],
    '',
    'barley 2027-07-25',
  ],
  ['wheat that is planned under another name', 'wheat 2026-09-25', ['mixture 2027-01-01 2027-12-31'], ''],
  ['mustard, before barley that is planned', 'mustard 2026-09-05', ['barley 2027-01-01 2027-12-31'], ''],
  [
    'wheat, for which clover is ploughed that had been under barley',
    'wheat 2026-10-01',
    [BARLEY_FOR_A_YEAR, 'clover 2027-01-01  1 2026-04-05'],
    '2026-10-01 2027-08-31, barley 2026-09-30, clover is gone',
    REAPED,
  ],
  [
    'wheat after barley that nobody has harvested yet, and clover under it',
    'wheat 2026-10-01',
    [BARLEY_FOR_A_YEAR, 'clover 2027-01-01  1 2026-04-05'],
    '2027-01-01 2027-08-31, clover is gone',
  ],
  [
    'wheat, over clover that is planned',
    'wheat 2026-10-01',
    ['clover 2027-04-01'],
    '2026-10-01 2027-08-31, then clover 2027-09-01 –',
  ],
  [
    'wheat, over clover that is planned for a year',
    'wheat 2026-10-01',
    ['clover 2027-01-01'],
    '2026-10-01 2027-08-31, then clover 2027-09-01 –',
  ],
])('written down after what was sown later: %s', (_, sown, recorded, expected, harvest) => {
  // `told` can be handed to `map` as it is, since it takes one argument. `sowingOf` can't: the
  // index would become its share.
  expect(changesIn(correctedCrop(undefined, sowingOf(sown), recorded.map(told), reapedOn(harvest)))).toBe(expected)
})

/**
 * Names no crop, unlike the harvests of `reapedOn`; the rows below add only how much of the field
 * was reaped.
 */
const IN_JULY = { from_date: new Date('2026-07-25T08:00'), to_date: new Date('2026-07-25T12:00') }
// The number after the sowing is its share of the field. On 0.6 of it barley stands beside the
// wheat, which keeps its end; on 0.95 it counts as sown on the whole, and the wheat ends the day
// before. Shares that fit together are neighbours: 0.3 of wheat and 0.7 of barley are, but with
// barley on 1 the wheat has to end before it. One harvest of 0.5 leaves the maize in place and the
// wheat waiting for January, while two of 0.5 make up the field and end the barley.
test.each([
  ['barley 2026-03-20', 0.6, 'wheat 2025-10-05 2026-08-31', [], '2026-03-20 2026-12-31 beside'],
  ['barley 2026-09-28', 0.4, 'wheat 2026-09-25 2027-08-31', [], '2026-09-28 2027-08-31 beside'],
  ['wheat 2026-09-25', 0.6, 'barley 2026-09-28 2027-08-31 0.4 2026-09-28', [], '2026-09-25 2027-08-31 beside'],
  ['wheat 2026-09-25', 0.3, 'barley 2027-03-25 2027-12-31  2027-03-25 0.7', [], '2026-09-25 2027-08-31 beside'],
  ['wheat 2026-09-25', 0.3, 'barley 2027-03-25 2027-12-31  2027-03-25 1', [], '2026-09-25 2027-03-24'],
  ['peas 2026-03-20', 0.3, 'barley 2026-03-25 2026-12-31  2026-03-25 0.7', [], '2026-03-20 2026-12-31 beside'],
  ['barley 2026-03-20', 0.4, 'mustard 2026-08-10 2026-12-31  2026-08-10 0.4', [], '2026-03-20 2026-08-09'],
  ['wheat 2026-10-05', 0.5, 'emmer 2026-09-28 2027-08-31  2026-09-28 0.5', [], '2026-10-05 2027-08-31 beside'],
  ['maize 2026-05-15', 0.5, 'silage 2026-04-20 2026-12-31', [], ''],
  ['emmer 2026-09-25', 0.6, 'barley 2027-01-01 2027-12-31', [], '2026-09-25 2027-08-31 beside'],
  ['spelt 2026-09-25', 0.6, 'barley 2027-03-15 2027-08-15', [], '2026-09-25 2027-08-31 beside'],
  ['barley 2026-03-20', 0.4, 'mustard 2026-08-10 2026-12-31', [], '2026-03-20 2026-08-09'],
  ['wheat 2026-09-25', 0.6, 'barley 2027-01-01 2027-12-31', [], '2026-09-25 2027-08-31 beside'],
  ['wheat 2026-09-25', 0.6, 'rape 2027-01-01 2027-12-31', [], '2026-09-25 2027-08-31 beside'],
  ['mustard 2026-08-10', 0.4, 'currants 2020-03-01', [], '2026-08-10 2026-12-31 beside'],
  ['clover 2026-03-20', 0.4, 'wheat 2025-10-05 2026-08-31', [], '2026-09-01 –'],
  ['barley 2026-03-20', 0.95, 'wheat 2025-10-05 2026-08-31', [], '2026-03-20 2026-12-31, wheat 2026-03-19'],
  ['wheat 2026-09-28', 0.5, 'maize 2026-04-20 2026-12-31', [0.5], '2027-01-01 2027-08-31'],
  ['mustard 2026-08-10', 0.5, BARLEY_FOR_A_YEAR, [0.5, 0.5], '2026-08-10 2026-12-31, barley 2026-08-09'],
])(
  'what is left on a part of the field does not end: %s on %d of it, after %s',
  (sown, share, there, reaped, expected) => {
    // Each number becomes a harvest of its own, so [0.5, 0.5] is two on the same day and an empty
    // list is none.
    const harvests = reaped.map(each => ({ ...IN_JULY, share: each }))
    expect(changesIn(correctedCrop(undefined, sowingOf(sown, share), [told(there)], harvests))).toBe(expected)
  },
)

/**
 * Has both its share and the day of its sowing, so it counts as standing on that half and not as
 * planned for it.
 */
const WHEAT_ON_HALF = 'wheat 2026-09-28 2027-08-31 0.5 2026-09-28'
/**
 * Without a day of sowing and without a share: a plan for the whole field.
 */
const PLANNED = 'barley 2027-01-01 2027-12-31'
// Rape on 0.5 beside wheat on 0.5 fills the field, so nothing is left for the barley that was
// planned, and it goes. With 0.3 only 0.8 is taken and the plan stays, as it does when its crop is
// harvested later. In the last row the other half is maize that ends with 2026; it takes no land
// from a plan for 2027.
test.each<[sown: string, share: number, recorded: string[], expected: string, harvest?: string]>([
  ['rape 2026-09-30', 0.5, [WHEAT_ON_HALF, PLANNED], '2026-09-30 2027-08-31 beside, barley is gone'],
  [
    'rape 2026-09-30',
    0.5,
    [WHEAT_ON_HALF, 'maize 2027-05-01 2027-12-31'],
    '2026-09-30 2027-08-31 beside, maize is gone',
  ],
  ['maize 2027-05-05', 0.5, [WHEAT_ON_HALF, PLANNED], '2027-05-05 2027-12-31 beside, barley is gone'],
  ['rape 2026-09-30', 0.3, [WHEAT_ON_HALF, PLANNED], '2026-09-30 2027-08-31 beside'],
  ['rape 2026-09-30', 0.5, [WHEAT_ON_HALF, PLANNED], '2026-09-30 2027-08-31 beside', 'barley 2027-07-25'],
  ['wheat 2026-09-28', 0.5, ['maize 2026-04-20 2026-12-31 0.5 2026-04-20', PLANNED], '2026-09-28 2027-08-31 beside'],
])(
  'a plan goes once others have been sown on all of its field: %s on %d of it, beside %j',
  (sown, share, there, expected, harvest) => {
    expect(changesIn(correctedCrop(undefined, sowingOf(sown, share), there.map(told), reapedOn(harvest)))).toBe(
      expected,
    )
  },
)

// The same crop is sown again two days after its record begins. The record changes only if the
// share has grown: from 0.4 to 0.7 it stays beside the wheat, and to 1 it has the field for
// itself, so the wheat ends on 19 March. The expected start is the record's 20 March and not the
// 22nd. A record without a share counts as the whole field already.
test.each([
  [0.4, 0.4, ''],
  [0.4, 0.7, 'barley: 2026-03-20 2026-12-31 beside'],
  [0.4, 1, 'barley: 2026-03-20 2026-12-31, wheat 2026-03-19'],
  [undefined, 1, ''],
])('a crop that is recorded on %d of its field, and was sown on %d since', (share, sown, expected) => {
  // Set here and not in the text, so that a row can leave the share undefined.
  const recorded = [{ ...told('barley 2026-03-20 2026-12-31'), share }, told('wheat 2025-10-05 2026-08-31')]
  const found = correctedCrop(undefined, sowingOf('barley 2026-03-22', sown), recorded)
  // The name in front proves that the recorded barley itself is to be changed; a new record beside
  // it would have no crop to name.
  expect(found ? `${nameOf(found.crop?.crop_id)}: ${changesIn(found)}` : '').toBe(expected)
})

/**
 * Writes a result in a fixed order: the days of the sown crop, then the records that end, then
 * with "then" those that were under it. A dash is an open end. It doesn't print `crop`, so tests
 * that care which record is meant look at that themselves. It may stand below its first uses
 * because test bodies run only once the whole module has been read; a call within a table above
 * would fail.
 */
const changesIn = (found: ReturnType<typeof correctedCrop>) =>
  [
    ...(found?.days
      ? [`${dayOf(found.days.valid_from)} ${dayOf(found.days.valid_to) || '–'}${found.days.isBeside ? ' beside' : ''}`]
      : []),
    ...(found?.ends.map(({ crop, valid_to }) => {
      // An end before the record's own first day is how a result says that the record is to go.
      // `valid_to` is tested first because null would compare as 0, earlier than these dates, and
      // an open end would read as gone.
      const isGone = !!valid_to && valid_to < crop.valid_from
      return `${nameOf(crop.crop_id)} ${isGone ? 'is gone' : dayOf(valid_to) || '–'}`
    }) ?? []),
    ...(found?.under?.map(({ crop, days }) => {
      // For these crops no days at all means gone, while days without an end are printed with a
      // dash.
      return `then ${nameOf(crop.crop_id)} ${days ? `${dayOf(days.valid_from)} ${dayOf(days.valid_to) || '–'}` : 'is gone'}`
    }) ?? []),
  ].join(', ')

// Both fields are as they are since 1 March. Rape that was due until August has stood until the
// barley came, and ends on 17 March, the day before it. Wheat of 2024 that nobody has ended goes
// no further than the day of the division.
test.each([
  ['rape 2025-09-05 2026-08-31', '2026-03-18 2026-12-31, rape 2026-03-17'],
  ['wheat 2024-09-20', '2026-03-18 2026-12-31, wheat 2026-03-01'],
])('%s, whose land was divided in March, ends on what that has become', (there, expected) => {
  // `told` has no place in its text for `since`, so it is added to the record here.
  const crop = { ...told(there), since: new Date('2026-03-01T00:00') }
  expect(changesIn(correctedCrop(undefined, sowingOf('barley 2026-03-18'), [crop]))).toBe(expected)
})

// The record is the same in both rows; only the day on which it was entered differs. Entered on 1
// July, before its first day of 25 August, it was a plan and goes. Entered on 28 August it was
// there, and ends the day before the wheat.
test.each([
  ['planned in July', '2026-07-01', 'rape is gone'],
  ['entered once it was there', '2026-08-28', 'rape 2026-09-04'],
])('rape that was %s, where wheat is sown eleven days after its first day', (_, entered, expected) => {
  const rape = { ...told('rape 2026-08-25 2027-08-31'), created: new Date(entered) }
  const found = correctedCrop(undefined, sowingOf('wheat 2026-09-05'), [rape])
  expect(changesIn(found)).toBe(`2026-09-05 2027-08-31, ${expected}`)
})

// The wheat is recorded from 20 September, and the other crop is sown before that. If the wheat
// was entered in July, rape on the whole field removes it, rape on 0.3 leaves it, and mustard
// merely fills the time until the 19th. If it was entered on 25 September, after its first day, it
// was really there, and the rape changes nothing.
test.each([
  ['planned in July', '2026-07-01', 'rape 2026-08-28', 1, '2026-08-28 2027-08-31, wheat is gone'],
  ['planned in July', '2026-07-01', 'rape 2026-08-28', 0.3, '2026-08-28 2027-08-31 beside'],
  ['planned in July', '2026-07-01', 'mustard 2026-08-10', 1, '2026-08-10 2026-09-19'],
  ['entered once it was there', '2026-09-25', 'rape 2026-08-28', 1, ''],
])(
  'wheat that was %s, where before its first day something else is sown: %s, %s on %d',
  (_, entered, sown, share, expected) => {
    const wheat = { ...told('wheat 2026-09-20 2027-08-31'), created: new Date(entered) }
    expect(changesIn(correctedCrop(undefined, sowingOf(sown, share), [wheat]))).toBe(expected)
  },
)

// Oats are the sowing's own crop and peas one of its `crops`; a plan for either has to count as a
// plan for the mixture.
test.each(['oats', 'peas'])('a mixture that is planned as its %s is recorded already', planned => {
  const sowing = { ...sowingOf('oats 2026-03-22'), crops: [{ crop_id: crops.peas[0] }] }
  // Asks for undefined itself, as `changesIn` would give an empty string for a result without
  // changes, too.
  expect(correctedCrop(undefined, sowing, [told(`${planned} 2026-01-01 2026-08-14`)])).toBeUndefined()
})

// The other way round: here the record is the mixture, and what is sown is only a part of it.
test('clover that is recorded in a mixture with barley needs no days of its own', () => {
  const mixture = { ...told(BARLEY_FOR_A_YEAR), crops: [{ crop_id: crops.clover[0] }] }
  expect(correctedCrop(undefined, sowingOf('clover 2026-03-01'), [mixture])).toBeUndefined()
})

// Barley was sown on 20 March, but its record begins on 1 September, behind the wheat. Taking the
// sowing back must find it by more than its first day.
test('a crop that was recorded behind the other one goes with its sowing', () => {
  const recorded = ['wheat 2025-10-05 2026-08-31', 'barley 2026-09-01 2026-12-31'].map(told)
  // Looks at the crop itself, because `changesIn` wouldn't show which record goes.
  expect(nameOf(correctedCrop(sowingOf('barley 2026-03-20'), undefined, recorded)?.crop?.crop_id)).toBe('barley')
})

/**
 * Its days begin on 1 September, after the barley, though it was sown on 5 April. Only the day of
 * the sowing tells where it may go back to.
 */
const UNDERSOWN = 'clover 2026-09-01  1 2026-04-05'
// The first record of each row is also the sowing that is taken back or moved. Without the barley
// the clover begins on its own 5 April. If wheat had ended for that barley, the wheat goes on
// until 31 August instead, and the clover beneath stays as it is. A barley that merely moves by
// four days still covers it, and one of the year before had nothing to do with it.
test.each<[what: string, recorded: string[], after: string | undefined, expected: string]>([
  ['barley that was never sown', ['barley 2026-03-20 2026-08-31', UNDERSOWN], undefined, 'then clover 2026-04-05 –'],
  [
    'maize that was never sown',
    ['maize 2026-04-20 2026-12-31', 'clover 2027-01-01  1 2026-06-05'],
    undefined,
    'then clover 2026-06-05 –',
  ],
  [
    'barley, without which the wheat goes on that had ended for it',
    ['barley 2026-03-20 2026-08-31', 'wheat 2025-10-05 2026-03-19', UNDERSOWN],
    undefined,
    'wheat 2026-08-31',
  ],
  [
    'barley that was sown four days earlier',
    ['barley 2026-03-20 2026-08-31', UNDERSOWN],
    'barley 2026-03-16',
    '2026-03-16 2026-08-31',
  ],
  ['barley of the year before', ['barley 2025-03-20 2025-12-31', UNDERSOWN], undefined, ''],
])('clover stands from its own sowing on once nothing is above it: %s', (_, recorded, after, expected) => {
  const found = correctedCrop(sowingOf(recorded[0]!), after ? sowingOf(after) : undefined, recorded.map(told))
  expect(changesIn(found)).toBe(expected)
})

// The clover ends on 4 May because maize came on the 5th. If the maize moves to the 7th, so does
// the end, to the 6th; if it was never here, the clover has no end again, as it stays for years.
test.each([
  ['was two days later', 'maize 2026-05-07', '2026-05-07 2026-12-31, clover 2026-05-06'],
  ['was on another field', undefined, 'clover –'],
])('clover that had ended for a sowing goes on without it: that %s', (_, after, expected) => {
  const recorded = ['clover 2025-04-01 2026-05-04', 'maize 2026-05-05 2026-12-31'].map(told)
  const found = correctedCrop(sowingOf('maize 2026-05-05'), after ? sowingOf(after) : undefined, recorded)
  expect(changesIn(found)).toBe(expected)
})

// Here the crop that had ended is an annual one, so without the barley it goes back to 31 August
// and not to an open end.
test.each([
  ['was two days earlier', 'barley 2026-03-20', '2026-03-20 2026-12-31, rape 2026-03-19'],
  ['was two days later', 'barley 2026-03-24', '2026-03-24 2026-12-31, rape 2026-03-23'],
  ['was on another field', undefined, 'rape 2026-08-31'],
])('rape that had ended for a sowing follows it: that %s', (_, after, expected) => {
  const recorded = ['rape 2025-09-05 2026-03-21', 'barley 2026-03-22 2026-12-31'].map(told)
  const found = correctedCrop(sowingOf('barley 2026-03-22'), after ? sowingOf(after) : undefined, recorded)
  expect(changesIn(found)).toBe(expected)
})

// This time the earlier crop is the one put right. Its start moves to 4 September, while its end
// remains 21 March, as the barley behind it still stands, and the barley isn't touched.
test('what was recorded behind rape that froze stays once the day of its sowing is put right', () => {
  const recorded = ['rape 2025-09-05 2026-03-21', 'barley 2026-03-22 2026-12-31'].map(told)
  const found = correctedCrop(sowingOf('rape 2025-09-05'), sowingOf('rape 2025-09-04'), recorded)
  expect(changesIn(found)).toBe('2025-09-04 2026-03-21')
})

// The second record is the sowing that never was, and the first one had ended for it. That goes on
// until the day before whatever follows: 9 October, as wheat begins on the 10th. Wheat on 0.3 of
// the field doesn't stop it, so the rape reaches 31 August.
test.each([
  [['rape 2025-08-20 2025-09-19', 'barley 2025-09-20 2025-10-09', 'wheat 2025-10-10 2026-08-31'], 'rape 2025-10-09'],
  [
    ['rape 2025-08-20 2025-09-19', 'barley 2025-09-20 2026-08-31', 'wheat 2025-10-10 2026-08-31 0.3'],
    'rape 2026-08-31',
  ],
  [['wheat 2025-10-05 2026-03-19', 'barley 2026-03-20 2026-05-04', 'maize 2026-05-05 2026-12-31'], 'wheat 2026-05-04'],
])('what had ended for a sowing that never was goes on until the next one: %j', (recorded, expected) => {
  const before = sowingOf(recorded[1]!)
  // Only the crop that goes on appears in the string; that the record of the sowing itself goes
  // can't be read from it.
  expect(changesIn(correctedCrop(before, undefined, recorded.map(told)))).toBe(expected)
})
