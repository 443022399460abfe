/**
 * Gathers amp models from an answer of loose shape: its array fields are flattened, and entries of
 * another type or without a .nam path are dropped.
 */
type Entry = { type?: unknown; name?: unknown } & Record<string, unknown>;

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** The amp models among what the engine found, wherever its answer lists them. */
export const ampModelsOf = (answer: object): { path: string; name: string }[] =>
  Object.values(answer)
    .filter(Array.isArray)
    .flat()
    .flatMap((entry: Entry) => {
      if (typeof entry !== 'object' || entry === null || ![undefined, 'amp'].includes(entry.type as string)) return [];
      const path = [entry.absolutePath, entry.path, entry.asset].find(isText);
      if (!path || !/\.nam$/i.test(path)) return [];
      // Without a name the last part of the path serves, so amps/clean.nam gives clean.nam.
      return [{ path, name: isText(entry.name) ? entry.name : path.split(/[\\/]/).at(-1)! }];
    });
