type Preparation = () => Promise<unknown>;

let preparation: Preparation = async () => {};

/** Gives a job that must be done before any window opens, and that is done while the browser starts. */
export function prepareWith(job: Preparation): void {
  preparation = job;
}

export const prepare: Preparation = () => preparation();
