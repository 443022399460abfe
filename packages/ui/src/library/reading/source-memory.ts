import { preference } from '../../kit/preferences/index.ts';

/** By set and source, the latest at the end. */
type Places = [source: string, at: number, within: number][];

const MOST = 300;

const key = (set: string, path: string): string => `${set}/${path}`;

/** Remembers where sources were left, as two numbers that their reader understands. */
function rememberedPlaces(name: string) {
  const places = preference<Places>(name, [], (stored) =>
    Array.isArray(stored) && stored.every((place) => Array.isArray(place) && place.length === 3)
      ? (stored as Places)
      : undefined,
  );
  return {
    find(set: string, path: string): [at: number, within: number] | null {
      const place = places.get().find(([source]) => source === key(set, path));
      return place ? [place[1], place[2]] : null;
    },
    remember(set: string, path: string, at: number, within: number): void {
      const others = places.get().filter(([source]) => source !== key(set, path));
      places.set([...others, [key(set, path), at, within] as Places[number]].slice(-MOST));
    },
    move(from: string, to: string): void {
      const all = places.get();
      const moved = all.find(([source]) => source === from);
      if (moved) places.set([...all.filter(([source]) => source !== from && source !== to), [to, moved[1], moved[2]]]);
    },
  };
}

/** Where PDFs were left: the page, counted from 1, and the share of its height. */
export const pdfPlaces = rememberedPlaces('pdf-places');
/** Where documents were left: the section, and the character at the view's top. */
export const documentPlaces = rememberedPlaces('document-places');
/** Where films and sounds were left, in seconds. */
export const mediaPlaces = rememberedPlaces('media-places');

const passwords = new Map<string, string>();

/** What has opened protected sources. Never stored: it is gone with the window. */
export const sourcePasswords = {
  find: (set: string, path: string): string | undefined => passwords.get(key(set, path)),
  /** Answers for the user, who has typed it already. */
  answer(set: string, path: string): (wrong: boolean) => Promise<string | null> {
    return async (wrong) => (!wrong && passwords.get(key(set, path))) || null;
  },
  remember: (set: string, path: string, password: string): void => void passwords.set(key(set, path), password),
};

/** Lets what is remembered of a source go with it to another name, folder or set. Both are paths in the library. */
export function moveSourceMemory(from: string, to: string): void {
  for (const places of [pdfPlaces, documentPlaces, mediaPlaces]) places.move(from, to);
  const password = passwords.get(from);
  if (password !== undefined) passwords.set(to, password);
}
