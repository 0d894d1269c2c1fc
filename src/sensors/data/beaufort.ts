/** km/h from which on each grade holds, the first one being a breath of wind. */
const grades = [1, 6, 12, 20, 29, 39, 50, 62, 75, 89, 103, 118]

export const getBeaufortGrade = (speed: number | null | undefined): number =>
  grades.filter(from => (speed ?? 0) >= from).length
