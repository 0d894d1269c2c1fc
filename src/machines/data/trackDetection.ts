/** What works out from a machine's track which land was covered, and when. */
export interface TrackDetection {
  /** `store` is passed on as it was asked for. */
  recompute(activityId: string, store?: boolean): void | Promise<void>
}

let detection: TrackDetection = {
  // a browser has no tracks to work anything out from
  recompute() {},
}

export const setDetection = (taken: TrackDetection): void => void (detection = taken)
export const theDetection = (): TrackDetection => detection
