import { preference } from '../../kit/preferences/index.ts';

/** By set and source, the latest at the end. */
type Places = [source: string, at: number, within: number][];

const MOST = 300;

/** Remembers where sources were left, as two numbers that their reader understands. */
export function rememberedPlaces(name: string) {
  const places = preference<Places>(name, [], (stored) =>
    Array.isArray(stored) && stored.every((place) => Array.isArray(place) && place.length === 3)
      ? (stored as Places)
      : undefined,
  );
  const key = (set: string, path: string): string => `${set}/${path}`;
  return {
    find(set: string, path: string): [at: number, within: number] | null {
      const place = places.get().find(([source]) => source === key(set, path));
      return place ? [place[1], place[2]] : null;
    },
    remember(set: string, path: string, at: number, within: number): void {
      const others = places.get().filter(([source]) => source !== key(set, path));
      places.set([...others, [key(set, path), at, within] as Places[number]].slice(-MOST));
    },
  };
}
