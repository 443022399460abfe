import { dirname, extname, join } from 'node:path';
import { namesIn } from '../regular-files/index.ts';

/** Brought by an installation, which runs what it brings anyway. */
const INSTALLED = new Set(['node_modules', '.git', '.venv', 'venv', '__pycache__']);

const stemOf = (name: string) => name.slice(0, name.length - extname(name).length);

/** What a name in a program's text may lead to. Each folder is read once. */
export function createNames() {
  const folders = new Map<string, Map<string, string[]>>();

  /** The names in a folder, each also without its ending, as modules are called. */
  function listing(folder: string): Map<string, string[]> {
    const known = folders.get(folder);
    if (known) return known;
    const names = (namesIn(folder) ?? []).sort().filter((name) => !INSTALLED.has(name));
    const byCall = Map.groupBy(names, stemOf);
    for (const name of names) byCall.set(name, [name]);
    folders.set(folder, byCall);
    return byCall;
  }

  function follow(folder: string, steps: string[], call: (name: string) => string): string[] {
    const [step = '', ...rest] = steps;
    if (rest.length === 0) return (listing(folder).get(call(step)) ?? []).map((name) => join(folder, name));
    if (step === '..') return follow(dirname(folder), rest, call);
    return listing(folder).get(step)?.includes(step) ? follow(join(folder, step), rest, call) : [];
  }

  return {
    in: (folder: string): string[] => [...new Set([...listing(folder).values()].flat())],

    /** The first that a text leads to from one of the places. */
    find(places: string[], text: string): string[] {
      const steps = text.split(/[/\\]/).filter((step) => step && step !== '.');
      // Before the path within the project may stand a variable, or the path of the project.
      const readings = steps.map((_, from) => steps.slice(from));
      if (steps.length === 1) readings.push(steps[0]!.split('.').filter(Boolean));
      // What is built under one ending may have been written under another.
      for (const call of [String, stemOf])
        for (const reading of readings)
          for (const place of places) {
            const found = follow(place, reading, call);
            if (found.length > 0) return found;
          }
      return [];
    },
  };
}

export type Names = ReturnType<typeof createNames>;
