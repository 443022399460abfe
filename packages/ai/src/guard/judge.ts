import { type GuardedArea, isGuarded, libraryGuard } from './library-guard.ts';
import { below, contains, floorEffect, isProtectedPath } from './paths.ts';
import { createPlaces, type Disk, type Place } from './places.ts';
import { isSecretPath } from './secret-files.ts';

/** Where a call is made. */
export interface Surroundings {
  /** Whether this is a Windows computer, whose paths and commands mean something else. */
  windows: boolean;
  root?: string;
  home?: string;
  guarded?: GuardedArea;
  /** The application's own folders. They hold rules, levels and keys, and a project may well contain them. */
  own?: { data: string; library: string };
  /** Without it links are not seen, and every wildcard may lead anywhere. */
  disk?: Disk;
}

/** Why a call needs the user themselves, whatever a review model would think. */
export type Concern = 'outside' | 'protected' | 'guarded' | 'withheld' | 'removal' | 'private' | 'secret';

/** Null stands for a place that cannot be known. */
export type Found = (Place | null)[];

/** Says what speaks against reading or writing a place, apart from level and rules. */
export function createJudge({ root, home, windows, disk, guarded, own }: Surroundings) {
  const known = [own?.data, own?.library, guarded?.root].filter((folder) => folder !== undefined);
  const places = createPlaces({ root, home, windows, disk, known });
  const realOf = (folder?: string | null) => (folder ? places.locate(folder)[0]?.real : undefined);
  const [data, library] = [realOf(own?.data), realOf(own?.library)];
  // A project that itself lies in a protected folder does not make all its files protected.
  const spellings = (place: Place) => [
    place.relative ?? place.real,
    (places.root === null ? null : below(places.root, place.written)) ?? place.relative ?? place.written,
  ];
  const projectIn = (folder: string, place: Place) =>
    (place.relative !== null && below(folder, places.realRoot ?? '')) || '';
  const inDataFolder = (place: Place) => data !== undefined && contains(data, place.real) && !projectIn(data, place);
  const isOwn = (place: Place) =>
    inDataFolder(place) ||
    (library !== undefined &&
      !projectIn(library, place).includes('/') &&
      isGuarded(libraryGuard(library), place, places));
  const inGuardedArea = (place: Place) => guarded !== undefined && isGuarded(guarded, place, places);
  const isSecret = (place: Place) =>
    inDataFolder(place) || spellings(place).some((path) => floorEffect(path) === 'security_setting');

  /** A folder such as `credentials` may hold source code. */
  const isSecretFile = (place: Place) =>
    spellings(place).some(isSecretPath) && places.exists(place) && places.list(place.real) === null;

  const first = (reason: Concern, found: Found, holds: (place: Place) => boolean) => {
    const place = found.find((one) => one !== null && holds(one));
    return place ? { reason, place } : undefined;
  };
  const outside = (found: Found) =>
    first('outside', found, (place) => place.relative === null) ??
    (found.includes(null) ? { reason: 'outside' as const } : undefined);
  /** An argument that is only `mentioned`, such as `.title`, need not be a path at all. */
  const sensitive = (written: Found, mentioned: Found = []) =>
    first('guarded', written, inGuardedArea) ??
    first('guarded', mentioned, (place) => inGuardedArea(place) && places.exists(place)) ??
    first('protected', [...written, ...mentioned], (place) => spellings(place).some(isProtectedPath)) ??
    first('protected', written, isOwn) ??
    first('protected', mentioned, (place) => isOwn(place) && places.exists(place)) ??
    // It turns its folder into a bare repository, whose settings git would then obey.
    first('protected', written, (place) => /\/head$/i.test(place.real));
  const holdsSecrets = (place: Place) =>
    [realOf(places.home), data].some((folder) => folder !== undefined && contains(place.real, folder));

  const ofReading = (found: Found) => first('protected', found, isSecret) ?? outside(found);
  const ofSecrets = (found: Found) => first('secret', found, isSecretFile);

  return {
    places,
    sensitive,
    isSecret: (place: Place) => isSecret(place) || isSecretFile(place),
    ofReading,
    ofSecrets,
    /** Of handing on what files hold, and not just their names. */
    ofShowing: (found: Found) => ofSecrets(found) ?? ofReading(found),
    ofWriting: (found: Found) => sensitive(found) ?? outside(found),
    /** Of reading all files below these folders. */
    ofSearching: (found: Found) => first('protected', found, holdsSecrets),
  };
}

export type Judge = ReturnType<typeof createJudge>;
