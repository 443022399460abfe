import type { Sources } from './borders.ts';
import { appState } from './rules.ts';

const FILE = 'packages/ui/src/frame/app/app-state.ts';

/** Every field that `useAppStore` has gained, and what the list of its fields still names in vain. */
export function appStateFaults(sources: Sources): string[] {
  const types = (sources.get(FILE) ?? '').matchAll(/^export interface App(?:Fields|Actions) \{(.*?)^\}/gms);
  const fields = [...types].flatMap(([, body = '']) => [...body.matchAll(/^ {2}(\w+)/gm)].map(([, name = '']) => name));
  return [
    ...fields
      .filter((name) => !appState.includes(name))
      .map((name) => `${FILE}: ${name}: useAppStore gets no new fields, give the feature a store of its own`),
    ...appState
      .filter((name) => !fields.includes(name))
      .map((name) => `${FILE}: ${name} is gone: take it out of scripts/checks/rules.ts`),
  ];
}
