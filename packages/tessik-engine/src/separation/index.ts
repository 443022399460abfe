import type { MakePart } from '../engine/index.ts';
import { Jobs } from './jobs.ts';
import { Registry } from './models/registry.ts';
import { separationTools } from './tools.ts';

/** Recordings are taken apart here, by trained models that the user has. */
export const makeSeparation: MakePart = (context) => {
  const jobs = new Jobs(context);
  return {
    // The host notes who wants to hear of the progress.
    methods: { 'separate.subscribe': () => ({}) },
    tools: separationTools(context, new Registry(context), jobs),
    shutdown: () => jobs.stop(),
  };
};
