import { setUserPath } from './shell.ts';

/** Milliseconds that a command waits for it. What comes later helps later commands. */
const PATIENCE = 1500;

let ask: (() => Promise<string | undefined>) | undefined;
let learning: Promise<void> | undefined;

/** Sets who finds out where the user's own terminal looks for programs. It is asked once, by the first command. */
export function askUserPathBy(source: typeof ask): void {
  [ask, learning] = [source, undefined];
}

/** Settles when commands find what that terminal finds, or when that takes too long. Nothing when there is no more to wait for. */
export function learnUserPath(): Promise<void> | undefined {
  if (!ask) return learning;
  const answer = ask();
  ask = undefined;
  learning = new Promise((resolve) => {
    const end = () => {
      learning = undefined;
      resolve();
    };
    setTimeout(end, PATIENCE).unref();
    answer.then((path = '') => setUserPath(path)).then(end, end);
  });
  return learning;
}
