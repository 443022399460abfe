import { Refused } from '../refused.ts';
import type { Verbs } from './host.ts';

const unsupported = (verb: string) => () => {
  throw new Refused('unsupported', verb);
};

/** Plans, downloads and what agents propose. */
export const installVerbs = (): Verbs => ({
  plan: () => {
    throw new Refused('no_source');
  },
  install: () => {
    throw new Refused('no_source');
  },
  jobs: () => ({ jobs: [] }),
  ...Object.fromEntries(
    ['pause', 'resume', 'cancel', 'clearFinished', 'repair'].map((verb) => [verb, unsupported(verb)]),
  ),
});
