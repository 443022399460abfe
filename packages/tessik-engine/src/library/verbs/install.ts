/*
 * Turns requests about downloads into calls to the jobs of the host, after checking the arguments,
 * and wraps the results in the shape of the reply.
 */
import type { InstallRequest } from '@lumivane/core/music';
import { Refused } from '../refused.ts';
import { type Args, type Given, type Handlers, type Host, textIn } from './host.ts';

/**
 * Only the pack is required. An optional value of the wrong type is left out, not refused, and the
 * instruments are turned into strings: [1, 'b'] gives ['1', 'b'].
 */
export const requestIn = (args: Given<'install'>): InstallRequest => {
  const { instruments, acceptedTerms, location } = args;
  return {
    pack: textIn(args, 'pack'),
    ...(Array.isArray(instruments) && { instruments: instruments.map(String) }),
    ...(typeof acceptedTerms === 'string' && { acceptedTerms }),
    ...(typeof location === 'string' && { location }),
  };
};

/**
 * Accepts numbers alone, so the string '3' is refused as missing; job 0 passes.
 */
function jobIn({ job }: Args): number {
  if (typeof job === 'number') return job;
  throw new Refused('bad_request', 'job is missing');
}

/** Plans and downloads. */
export const installVerbs = (
  host: Host,
): Pick<Handlers, 'plan' | 'install' | 'jobs' | 'pause' | 'resume' | 'cancel' | 'clearFinished'> => ({
  plan: async (args) => ({ plans: [await host.jobs.plan(requestIn(args))] }),
  install: async (args) => ({ result: 'queued', jobs: [await host.jobs.queue(requestIn(args))] }),
  jobs: async () => ({ jobs: await host.jobs.list() }),
  pause: async (args) => ({ job: await host.jobs.pause(jobIn(args)) }),
  resume: async (args) => ({ job: await host.jobs.resume(jobIn(args)) }),
  cancel: async (args) => ({ job: await host.jobs.cancel(jobIn(args)) }),
  clearFinished: async () => ({ cleared: await host.jobs.clearFinished() }),
});
