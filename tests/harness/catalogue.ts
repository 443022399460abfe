import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { startFakeHub } from './fake-hub.ts';

export interface TinyPack {
  id: string;
  /** 3 has terms. */
  tier?: 1 | 2 | 3;
  kind?: 'instrument' | 'voicebank';
  family?: string;
  languages?: string[];
  /** The mapping files of the instruments; other files belong to all of them. */
  entries: string[];
  files: Record<string, Uint8Array | string>;
}

const ADDRESS = 'https://sounds.example/';

/** Writes a catalogue of instruments into a folder, and serves its files on loopback in place of their address. */
export async function startCatalogue(folder: string, packs: TinyPack[]) {
  const contents = Object.fromEntries(
    packs.map(({ id, files }) => [
      `makers/${id}`,
      Object.fromEntries(Object.entries(files).map(([path, content]) => [path, Buffer.from(content)])),
    ]),
  );
  const hub = await startFakeHub(contents);

  function write(version = 'main'): void {
    const rows = packs.map(({ id, tier = 1, kind = 'instrument', family = 'piano', languages = [], entries }) => {
      const files = contents[`makers/${id}`];
      const table = Object.entries(files).map(([path, content]) => {
        const own = entries.indexOf(path);
        const digest = createHash('sha256').update(content).digest('hex');
        return [own < 0 ? '*' : own, '', content.length, digest, path].join('\t');
      });
      mkdirSync(join(folder, 'files'), { recursive: true });
      writeFileSync(join(folder, 'files', `${id}.tsv.gz`), gzipSync(table.join('\n')));
      const bytes = Object.values(files).reduce((sum, { length }) => sum + length, 0);
      const names = { zh: id, en: id };
      return {
        id,
        names,
        description: names,
        kind,
        family: [family],
        tier,
        languages,
        license: { label: tier === 3 ? 'CC BY-NC 4.0' : 'CC0', url: 'https://sounds.example/license' },
        authors: ['Somebody'],
        homepage: `${ADDRESS}makers/${id}`,
        ...(tier === 3 && { terms: { zh: '请署名', en: 'Name the author' } }),
        base: `${ADDRESS}makers/${id}/resolve/${version}/`,
        bytes,
        files: Object.keys(files).length,
        instruments: entries.map((entry) => ({
          entry,
          names: { zh: entry, en: entry },
          type: kind === 'voicebank' ? 'utau' : 'sfz',
          family,
          range: [21, 108],
          velocityLayers: 1,
          articulations: ['sustain'],
          bytes,
        })),
      };
    });
    writeFileSync(join(folder, 'packs.json'), JSON.stringify(rows));
  }

  write();
  const libraryDev = { catalogDir: folder, fetchRewrite: `${ADDRESS}=${hub.url}/` };
  return { ...hub, contents, write, libraryDev };
}
