import type { LibraryEvent, LibraryLocation } from '../protocol.ts';
import { type FixturePack, MB } from './catalog.ts';

export const MAIN = 'main';
const PREVIEW_BYTES = MB;

const known = (): LibraryLocation[] => [
  {
    ...{ id: MAIN, path: '/fixture/library', primary: true, default: true, available: true },
    freeBytes: 120_000 * MB,
  },
  {
    ...{ id: 'ext', path: '/Volumes/夹具外接盘/library', primary: false, default: false, available: false },
    freeBytes: null,
  },
];

/** Where the preview's packs pretend to lie, and what they take up there. */
export function createLocations(packs: ReadonlyMap<string, FixturePack>, emit: (event: LibraryEvent) => void) {
  let locations = known();
  let previewsBytes = 3 * MB;
  let reclaimableBytes = 800 * MB;

  function told(): { locations: LibraryLocation[] } {
    emit({ event: 'locationsChanged', locations });
    return { locations };
  }

  function usage() {
    const sizes = [...packs.values()]
      .filter(({ user }) => !user)
      .map(({ id, size, insts }) => {
        const installed = insts.filter((inst) => inst.installed).length;
        return { id, bytes: Math.round((size * installed) / insts.length) };
      })
      .filter(({ bytes }) => bytes > 0)
      .sort((one, other) => other.bytes - one.bytes);
    const packsBytes = sizes.reduce((sum, { bytes }) => sum + bytes, 0);
    const rest = { downloadsBytes: 0, stagingBytes: 0 };
    return {
      locations: locations.map((location) =>
        location.primary
          ? { ...location, ...rest, packsBytes, reclaimableBytes, packs: sizes }
          : { ...location, ...rest, packsBytes: 0, reclaimableBytes: 0, packs: [] },
      ),
      totalBytes: packsBytes,
      previewsBytes,
      mounts: [],
    };
  }

  return {
    main: (): LibraryLocation => locations[0],
    previewed() {
      previewsBytes += PREVIEW_BYTES;
    },
    commands: {
      locations: () => ({ locations, pendingMigrations: [] }),
      usage,
      addLocation({ path }: Record<string, unknown>) {
        const added = { primary: false, default: false, available: true, freeBytes: 900_000 * MB };
        const location: LibraryLocation = { id: `loc${locations.length}`, path: String(path), ...added };
        locations = [...locations, location];
        told();
        return location;
      },
      removeLocation({ id }: Record<string, unknown>) {
        locations = locations.filter((location) => location.primary || location.id !== id);
        return told();
      },
      setDefaultLocation({ id }: Record<string, unknown>) {
        locations = locations.map((location) => ({ ...location, default: location.id === id }));
        return told();
      },
      clean() {
        const bytes = reclaimableBytes;
        reclaimableBytes = 0;
        return { removed: 3, bytes, locations: [[MAIN, bytes]] };
      },
      clearPreviews() {
        const bytes = previewsBytes;
        previewsBytes = 0;
        return { bytes };
      },
    },
  };
}
