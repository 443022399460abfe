import type { InstallRequest } from '../catalogue/plan.ts';
import { Refused } from '../refused.ts';
import { type Args, type Host, textIn, type Verbs } from './host.ts';

const unsupported = (verb: string) => () => {
  throw new Refused('unsupported', verb);
};

const requestIn = (args: Args): InstallRequest => {
  const { instruments, acceptedTerms, location } = args;
  return {
    pack: textIn(args, 'pack'),
    ...(Array.isArray(instruments) && { instruments: instruments.map(String) }),
    ...(typeof acceptedTerms === 'string' && { acceptedTerms }),
    ...(typeof location === 'string' && { location }),
  };
};

/** Plans and downloads. */
export const installVerbs = (host: Host): Verbs => ({
  plan: async (args) => ({ plans: [await host.jobs.plan(requestIn(args))] }),
  install: async (args) => ({ result: 'queued', jobs: [await host.jobs.queue(requestIn(args))] }),
  jobs: async () => ({ jobs: await host.jobs.list() }),
  ...Object.fromEntries(
    ['pause', 'resume', 'cancel', 'clearFinished', 'repair'].map((verb) => [verb, unsupported(verb)]),
  ),
});
