/** From the poorest zone to the best, by the number of zones. */
export const legendColors: Readonly<Record<number, readonly (readonly [red: number, green: number, blue: number])[]>> =
  {
    3: [
      [225, 30, 45],
      [241, 255, 186],
      [35, 155, 40],
    ],
    5: [
      [225, 30, 45],
      [255, 165, 40],
      [241, 255, 186],
      [55, 225, 60],
      [35, 155, 40],
    ],
  }
