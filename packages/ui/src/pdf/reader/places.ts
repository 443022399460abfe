import { preference } from '../../preferences/index.ts';

/** Where a document was left: the page, counted from 1, and the place on it. */
interface Place {
  page: number;
  y: number;
}

/** By set and source, the latest at the end. */
type Places = [source: string, page: number, y: number][];

const MOST = 300;
const places = preference<Places>('pdf-places', [], (stored) =>
  Array.isArray(stored) && stored.every((place) => Array.isArray(place) && place.length === 3)
    ? (stored as Places)
    : undefined,
);

const key = (set: string, path: string): string => `${set}/${path}`;

export function placeOf(set: string, path: string): Place | null {
  const place = places.get().find(([source]) => source === key(set, path));
  return place ? { page: place[1], y: place[2] } : null;
}

export function rememberPlace(set: string, path: string, { page, y }: Place): void {
  const others = places.get().filter(([source]) => source !== key(set, path));
  places.set([...others, [key(set, path), page, Math.round(y * 1000) / 1000] as Places[number]].slice(-MOST));
}
