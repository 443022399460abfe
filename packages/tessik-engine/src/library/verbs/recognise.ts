import { statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { soundsIn } from '../assets.ts';
import { readPack } from '../packs.ts';
import { Refused } from '../refused.ts';
import { type Host, placeIn, textIn, type Verbs } from './host.ts';

async function hasSounds(path: string): Promise<boolean> {
  const { files, voices } = await soundsIn(path);
  return files.length + voices.length > 0;
}

export const recogniseVerbs = (host: Host): Verbs => {
  const recognition = (path: string) => ({ path, kind: statSync(path).isFile() ? 'file' : 'folder', matches: [] });

  async function mount(path: string) {
    if (!(await hasSounds(path))) throw new Refused('not_in_catalog', 'There are no sounds here');
    const mounted = await host.shelf.mount(path);
    const { id, name, instruments } = await readPack(mounted.id, mounted.name, path, true);
    host.changed(id, 'mounted');
    return { id, name, path, instruments: instruments.map(({ entry, name: title }) => ({ entry, name: title })) };
  }

  return {
    identify: (args) => recognition(placeIn(args, 'path')),
    async scanFolder(args) {
      const dir = placeIn(args, 'dir', 'path');
      const names = await readdir(dir).catch(() => {
        throw new Refused('io', dir);
      });
      const found = [];
      for (const name of names) if (await hasSounds(join(dir, name))) found.push(recognition(join(dir, name)));
      return { found };
    },
    async ingest(args) {
      const mounted = await mount(placeIn(args, 'path'));
      return { result: 'user-library', ...mounted, license: '', resembles: [] };
    },
    mount: (args) => mount(placeIn(args, 'path', 'dir')),
    async unmount(args) {
      const id = textIn(args, 'id');
      const { mounts } = await host.shelf.read();
      if (!mounts.some((one) => one.id === id)) throw new Refused('not_found', id);
      await host.shelf.change((stored) => ({ mounts: stored.mounts.filter((one) => one.id !== id) }));
      host.changed(id, 'unmounted');
      return { unmounted: true };
    },
  };
};
