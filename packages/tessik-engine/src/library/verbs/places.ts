import { existsSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import type { Pack } from '../packs.ts';
import { previewsBytes } from '../phrase.ts';
import { Refused } from '../refused.ts';
import { type Host, placeIn, textIn, type Verbs } from './host.ts';

export const placeVerbs = (host: Host): Verbs => ({
  locations: async () => ({ locations: await host.locations.all(), pendingMigrations: [] }),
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
    const moved = await host.locations.move(id, textIn(args, 'to'));
    host.changed(id, 'migrated');
    return moved;
  },
  cancelMigration: (args) => ({ canceling: host.locations.cancel(textIn(args, 'pack')) }),
  async recoverMigrations() {
    await host.locations.tidy();
    return { results: [] };
  },
  abortMigration: () => ({ aborted: true }),
  async usage() {
    const own = (await host.ownPacks()).sort((a, b) => b.bytes - a.bytes);
    const sum = (some: readonly Pack[]) => some.reduce((bytes, pack) => bytes + pack.bytes, 0);
    const none = { downloadsBytes: 0, stagingBytes: 0, reclaimableBytes: 0 };
    const places = (await host.locations.all()).map((place) => {
      const held = own.filter(({ location }) => location === place.id);
      return { ...place, packsBytes: sum(held), ...none, packs: held.map(({ id, bytes }) => ({ id, bytes })) };
    });
    return {
      locations: places,
      totalBytes: sum(own),
      previewsBytes: await previewsBytes(host.context),
      mounts: (await host.shelf.read()).mounts,
    };
  },
});
