import type { Soon } from './disk.ts';

/** A row of file operations that can run with or without waiting, depending on the disk they are given. */
export type Steps<T> = Generator<unknown, T, unknown>;

/** One operation inside such a row; gives its result. */
export function* take<T>(result: Soon<T>): Steps<T> {
  return (result instanceof Promise ? yield result : result) as T;
}

export async function run<T>(steps: Steps<T>): Promise<T> {
  let step = steps.next();
  while (!step.done) {
    let result = step.value;
    try {
      if (result instanceof Promise) result = await result;
    } catch (error) {
      step = steps.throw(error);
      continue;
    }
    step = steps.next(result);
  }
  return step.value;
}

/** For a disk that answers at once. */
export function runNow<T>(steps: Steps<T>): T {
  let step = steps.next();
  while (!step.done) step = steps.next(step.value);
  return step.value;
}
