/*
 * Deletes a document and then its set in a library held in memory, and restores each through
 * `trashedIn`. The sorted paths must be the same as before.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { trashedIn } from './trashed.ts';

// The second name takes 237 bytes in UTF-8 and tries the case where the trash folder has no room
// for all of it.
it.each(['Über', '漢'.repeat(79)])(
  'puts an annotated document back into its folder, and its collection %s',
  async (name) => {
    const fs = new MemoryFS();
    const vault = new Vault(fs, true);
    const { id: set } = await vault.createSet(name);
    await vault.importSource(set, 'Tagebuch.md', new Uint8Array([35]), 'Briefe/2016');
    await fs.writeText(`${set}/sources/Briefe/2016/.Tagebuch.md.ink`, '{}');
    const there = () => [...fs.files.keys()].filter((path) => path.startsWith(`${set}/`)).sort();
    const before = there();
    const putBack = async () => {
      const [entry] = await fs.list('.trash');
      const { label, restore } = await trashedIn(vault, entry!.name);
      await restore!();
      // Drops the moment, which differs from run to run.
      return label.split(' · ').slice(0, -1);
    };

    await vault.deleteSource(set, 'sources/Briefe/2016/Tagebuch.md');
    // Disks list the hidden file first or last.
    fs.files = new Map([...fs.files].reverse());
    // The annotation file comes back too, but the label names only the document.
    expect(await putBack()).toEqual(['Tagebuch.md', name]);
    expect(there()).toEqual(before);
    expect(await fs.list('.trash')).toEqual([]);
    await vault.deleteSet(set);
    expect(await putBack()).toEqual([name]);
    expect(there()).toEqual(before);
  },
);
