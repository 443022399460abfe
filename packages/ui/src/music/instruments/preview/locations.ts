/*
 * Keeps an in-memory picture of library places, the bytes in them and the packs moving between
 * them, and answers storage commands from it without touching a disk. Commands change variables
 * held in one closure and report changes through the given emit. A migration takes two parts:
 * migrate stores an entry and returns a pending promise, and later calls of step advance that
 * entry until it settles the promise. Time passes here only through step, so a move stands still
 * while nobody calls it.
 */
import type { LibraryEvent, LibraryLocation } from '@lumivane/core/music';
import { type FixturePack, MB } from './catalog.ts';

const MAIN = 'main';
const PREVIEW_BYTES = MB;
const NO_WASTE = { downloadsBytes: 0, reclaimableBytes: 0 };

/**
 * Being a function, it gives a new createLocations call fresh objects to start from. The place
 * that is not available has null as its free space, not zero.
 */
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

/** A pack on its way to another place. */
interface Move {
  pack: FixturePack;
  to: string;
  /**
   * Grows with each step of a running move and is capped at the pack's installed bytes.
   */
  bytesDone: number;
  /**
   * Set by cancelMigration and acted on in the next stepMove, so a cancelled move stays in the map
   * until then.
   */
  isCancelled: boolean;
  /**
   * These two are the resolve and reject functions of the promise that migrate returned. One of
   * them is called when the move ends.
   */
  end(answer: object): void;
  fail(error: Error): void;
}

const MOVED_PER_SECOND = 100 * MB;

/** Where the preview's packs pretend to lie, and what they take up there. */
export function createLocations(
  packs: ReadonlyMap<string, FixturePack>,
  emit: (event: LibraryEvent) => void,
  refusal: (code: string, message: string) => Error,
  isBusy: () => boolean,
) {
  const moves = new Map<string, Move>();
  // Replaced by a new array on a change, not edited in place, so an array that went out in an
  // earlier reply keeps its content.
  let locations = known();
  let previewsBytes = 3 * MB;
  let reclaimableBytes = 800 * MB;
  let partialBytes = 0;

  function told(): { locations: LibraryLocation[] } {
    emit({ event: 'locationsChanged', locations });
    return { locations };
  }

  // Counts instruments as equal shares of the pack: size 900 with 2 of 3 installed gives 600.
  const bytesOf = ({ size, insts }: FixturePack): number =>
    Math.round((size * insts.filter((inst) => inst.installed).length) / insts.length);

  // Leaves out user packs and packs with nothing installed, then groups the rest by place, largest
  // first. A pack without a location counts towards main.
  function usage() {
    const own = [...packs.values()].filter((pack) => !pack.user && bytesOf(pack) > 0);
    const used = locations.map((location) => {
      const here = own
        .filter((pack) => (pack.location ?? MAIN) === location.id)
        .map((pack) => ({ id: pack.id, bytes: bytesOf(pack) }))
        .sort((one, other) => other.bytes - one.bytes);
      const packsBytes = here.reduce((sum, { bytes }) => sum + bytes, 0);
      // Leftovers are kept as one figure for the whole library and booked on the primary place;
      // other places show zeros.
      const waste = location.primary ? { downloadsBytes: partialBytes, reclaimableBytes } : NO_WASTE;
      const rest = { ...waste, stagingBytes: 0 };
      return { ...location, ...rest, packsBytes, packs: here };
    });
    const totalBytes = used.reduce((sum, { packsBytes }) => sum + packsBytes, 0);
    return { locations: used, totalBytes, previewsBytes, mounts: [] };
  }

  // Advances one move by the elapsed time. At 100 MB per second a step of 250 ms adds 25 MB, so a
  // pack of 60 MB ends on the third step, capped at 60 instead of 75.
  function stepMove(move: Move, ms: number): void {
    const { pack, to, isCancelled } = move;
    const bytesTotal = bytesOf(pack);
    if (!isCancelled) move.bytesDone = Math.min(bytesTotal, move.bytesDone + (MOVED_PER_SECOND * ms) / 1000);
    const done = isCancelled || move.bytesDone >= bytesTotal;
    const error = isCancelled ? { code: 'cancelled', message: '已取消' } : null;
    // Goes out before the move is settled, so listeners get the progress event with done set ahead
    // of libraryChanged and of the promise's outcome.
    emit({ event: 'migrateProgress', pack: pack.id, to, bytesDone: move.bytesDone, bytesTotal, done, error });
    if (!done) return;
    moves.delete(pack.id);
    if (error) {
      move.fail(refusal(error.code, error.message));
      return;
    }
    // The pack changes place at this point and not earlier, so a cancelled move has nothing to
    // undo.
    pack.location = to;
    emit({ event: 'libraryChanged', pack: pack.id, change: 'migrated' });
    move.end({ pack: pack.id, to, bytes: bytesTotal });
  }

  return {
    main: (): LibraryLocation => locations[0],
    step(ms: number) {
      // Walks a copy because stepMove deletes ended moves from the map; a move added during the
      // loop waits for the next step.
      for (const move of [...moves.values()]) stepMove(move, ms);
    },
    setPartials(bytes: number) {
      partialBytes = bytes;
    },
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
        // The primary place stays even when its id is given. It also stays first, which main
        // relies on.
        locations = locations.filter((location) => location.primary || location.id !== id);
        return told();
      },
      setDefaultLocation({ id }: Record<string, unknown>) {
        locations = locations.map((location) => ({ ...location, default: location.id === id }));
        return told();
      },
      // Both refusals are thrown at once and do not arrive as a rejected promise. The move is in
      // the map before the promise is returned, so a second call for the same pack meets the
      // conflict.
      migrate({ pack: id, to }: Record<string, unknown>) {
        const pack = packs.get(String(id));
        if (!pack) throw refusal('not_in_catalog', `目录里没有 ${id}`);
        if (moves.has(pack.id)) throw refusal('conflict', '正在迁移');
        return new Promise<object>((end, fail) => {
          moves.set(pack.id, { pack, to: String(to), bytesDone: 0, isCancelled: false, end, fail });
        });
      },
      cancelMigration({ pack }: Record<string, unknown>) {
        const move = moves.get(String(pack));
        if (move) move.isCancelled = true;
        return { canceling: move !== undefined };
      },
      abortMigration: () => ({ aborted: true }),
      recoverMigrations: () => ({ results: [] }),
      // Partial downloads may belong to a running job, so the busy check applies when they are to
      // go too. With 800 MB reclaimable and 50 MB partial, asking for downloads frees 850 MB;
      // otherwise 800 MB go and the partial ones stay.
      clean({ downloads }: Record<string, unknown>) {
        if (downloads && isBusy()) throw refusal('conflict', '有任务在跑');
        const bytes = reclaimableBytes + (downloads ? partialBytes : 0);
        reclaimableBytes = 0;
        if (downloads) partialBytes = 0;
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
