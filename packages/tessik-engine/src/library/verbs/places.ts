/*
 * Answers what concerns the places where packs lie: adding and removing locations, moving packs
 * between them, measuring what they hold and clearing leftovers. Locations does the moving, while
 * the jobs are asked first where a download could be in the way. Each finished move is reported
 * through host.changed, so that packs are read anew and songs hear of it.
 */
import { existsSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import { discard, leftoversIn } from '../catalogue/leftovers.ts';
import type { Pack } from '../packs.ts';
import { previewsBytes } from '../phrase.ts';
import { Refused } from '../refused.ts';
import { type Handlers, type Host, placeIn, textIn } from './host.ts';

const sum = (some: readonly { bytes: number }[]) => some.reduce((total, { bytes }) => total + bytes, 0);

export const placeVerbs = (
  host: Host,
): Pick<
  Handlers,
  | 'locations'
  | 'addLocation'
  | 'removeLocation'
  | 'setDefaultLocation'
  | 'migrate'
  | 'cancelMigration'
  | 'recoverMigrations'
  | 'abortMigration'
  | 'usage'
  | 'clean'
> => ({
  locations: async () => ({
    locations: await host.locations.all(),
    pendingMigrations: await host.locations.unfinished(),
  }),
  // A folder still to be made needs an existing parent; one that exists goes through placeIn,
  // which also refuses the root.
  addLocation(args) {
    const path = textIn(args, 'path');
    // The folder itself may still have to be made.
    if (isAbsolute(path) && !existsSync(dirname(path))) throw new Refused('not_found', path);
    return host.locations.add(existsSync(path) ? placeIn(args, 'path') : path);
  },
  removeLocation: async (args) => ({ locations: await host.locations.remove(textIn(args, 'id')) }),
  setDefaultLocation: async (args) => ({ locations: await host.locations.setDefault(textIn(args, 'id')) }),
  async migrate(args) {
    const { id } = await host.packNamed(args);
    if (!(await host.ownPacks()).some((one) => one.id === id)) throw new Refused('not_in_catalog', id);
    // An installation may still be writing to the pack's folder, so the move is refused before
    // anything is touched.
    if (host.jobs.isBusy(id)) throw new Refused('conflict', 'It is being installed');
    const moved = await host.locations.move(id, textIn(args, 'to'));
    host.changed(id, 'migrated');
    return moved;
  },
  cancelMigration: (args) => ({ canceling: host.locations.cancel(textIn(args, 'pack')) }),
  async recoverMigrations() {
    const results = await host.locations.recover();
    // Only moves that were completed are announced; the others appear in the results alone.
    for (const { pack, done } of results) if (done) host.changed(pack, 'migrated');
    return { results };
  },
  async abortMigration() {
    // Announces every pack that abort returns, since its place may differ from what was read
    // before.
    for (const pack of await host.locations.abort()) host.changed(pack, 'migrated');
    return { aborted: true };
  },
  async usage() {
    const own = (await host.ownPacks()).sort((a, b) => b.bytes - a.bytes);
    // The locations are examined side by side; each entry is a promise until Promise.all gathers
    // them in their order.
    const places = (await host.locations.all()).map(async (place) => {
      const held = own.filter(({ location }) => location === place.id);
      const { downloads, staging, abandoned } = await leftoversIn(place.path, host);
      return {
        ...place,
        packsBytes: sum(held),
        downloadsBytes: sum(downloads),
        stagingBytes: sum(staging),
        reclaimableBytes: sum(abandoned),
        packs: held.map(({ id, bytes }: Pack) => ({ id, bytes })),
      };
    });
    return {
      locations: await Promise.all(places),
      totalBytes: sum(own),
      previewsBytes: await previewsBytes(host.context),
      mounts: (await host.shelf.read()).mounts,
    };
  },
  async clean(args) {
    // Downloads go only if `downloads` is exactly true. Then no job at all may be busy, as its
    // partial files would be among them; without downloads, running jobs are no obstacle.
    const withDownloads = args.downloads === true;
    if (withDownloads && host.jobs.isBusy()) throw new Refused('conflict', 'Something is being downloaded');
    const cleaned: [string, number][] = [];
    let removed = 0;
    // One location after another: with 2 abandoned items in the first and 3 in the second,
    // `removed` ends at 5. The bytes are those that discard reports, kept by location and added up
    // at the end.
    for (const { id, path } of await host.locations.all()) {
      const { downloads, abandoned } = await leftoversIn(path, host);
      const gone = [...abandoned, ...(withDownloads ? downloads : [])];
      removed += gone.length;
      cleaned.push([id, await discard(gone)]);
    }
    return { removed, bytes: cleaned.reduce((total, [, bytes]) => total + bytes, 0), locations: cleaned };
  },
});
