/*
 * Answers the commands for files that a user supplies, by matching a path to a catalogue pack or
 * adding it as a pack of its own. No file is opened: the match rests on the path's text. identify
 * and scanFolder report what recognize finds, while ingest acts on it, queueing a job for a match
 * and falling back to mount without one. Mounted packs go into the shelf's shared map, so other
 * readers of that map see them as well.
 */
import { pageOf } from './catalog.ts';
import type { Jobs } from './jobs.ts';
import { termsOf } from './rows.ts';
import { type Args, Refused, type Shelf } from './shelf.ts';

/** What the user brings from their own disk, known by words in its name. */
export function ownFileCommands({ packs, packNamed, changed, agree }: Shelf, { queue }: Jobs) {
  function recognize(path: string) {
    const last = path.split('/').pop()?.toLowerCase() ?? '';
    // packNamed throws for an id outside the map, so a match refers to a pack that exists. An
    // incomplete one lists twelve invented paths, a0 to a11.
    const match = (pack: string, confidence = 'hash', complete = true) => {
      const found = packNamed({ pack });
      const missing = complete ? [] : Array.from({ length: 12 }, (_, i) => `samples/a${i}.flac`);
      const { name, tier, license } = found;
      const facts = { pack, name: { zh: name, en: name }, tier, license, confidence, complete };
      return { ...facts, missingCount: missing.length, missing, terms: termsOf(found) };
    };
    // The order of this list decides between several hits: a name with both drums3 and guitar
    // gives drums3.
    const named = ['drums3', 'guitar', 'grand'].find((name) => last.includes(name));
    let matches = named ? [match(`fixture.${named}`)] : [];
    // These words override the match above, so guitar-changed.zip becomes fixture.grand by name
    // only.
    if (last.includes('unverified')) matches = [match('fixture.grand', 'name-and-size')];
    else if (last.includes('changed')) matches = [match('fixture.grand', 'name-only')];
    else if (last.includes('incomplete')) matches = [match('fixture.grand', 'hash', false)];
    return { path, kind: last.includes('.') ? 'file' : 'folder', matches };
  }

  function mount(path: string) {
    const folder = path.replace(/\/+$/, '').split('/').pop() ?? '';
    // Each run of characters that are neither letters nor digits in any script becomes one hyphen:
    // "My Piano" gives mount.my-piano.
    const id = `mount.${folder.replace(/[^\p{L}\p{N}]+/gu, '-').toLowerCase()}`;
    const insts = ['甲', '乙', '丙'].map((mark, i) => ({
      entry: `u${i}`,
      name: `${folder}${mark}`,
      type: 'sfz' as const,
      family: 'piano',
      installed: true,
    }));
    const name = `夹具 · ${folder}`;
    const like = /like|像/.test(folder) ? packs.get('fixture.drums3') : undefined;
    packs.set(id, {
      ...{
        id,
        name,
        kind: 'instrument',
        tier: 3,
        license: '用户自备',
        family: ['piano'],
        size: 0,
        state: 'user',
        insts,
      },
      user: true,
      restrictions: ['custom-terms'],
    });
    // Sent after the pack is in the map, so a listener that looks it up finds it.
    changed(id, 'mounted');
    const resembles = like
      ? [{ pack: like.id, name: { zh: like.name, en: like.name }, tier: like.tier, license: like.license }]
      : [];
    const instruments = insts.map(({ entry, name: title }) => ({ entry, name: title }));
    return { id, name, path, instruments, resembles };
  }

  return {
    identify({ path }: Args) {
      if (String(path).includes('missing-file')) throw new Refused('io', '读不到文件');
      return recognize(String(path));
    },
    scanFolder: ({ dir }: Args) => ({ found: [recognize(`${dir}/fixture-guitar.zip`)] }),
    ingest({ path, acceptedTerms, allowUnverified }: Args) {
      const [match] = recognize(String(path)).matches;
      if (!match) {
        if (String(path).includes('notlib')) throw new Refused('not_in_catalog', '不是音色库');
        return { result: 'user-library', ...mount(String(path)) };
      }
      const { pack, missing, missingCount, confidence, complete } = match;
      // The content checks come before the terms, so nobody has to agree to terms for a file that
      // is refused anyway.
      if (!complete) throw new Refused('incomplete', '内容不全', { detail: { pack, missing, missingCount } });
      if (confidence === 'name-only') throw new Refused('source_changed', '内容不是', { homepage: pageOf(pack) });
      if (confidence === 'name-and-size' && !allowUnverified) throw new Refused('unverified', '没法确认');
      const found = packNamed({ pack });
      // Throws while consent is missing, so it has to stand before queue; otherwise a job would
      // start without it.
      agree(found, acceptedTerms);
      return { ...queue(found, null, found.size), result: 'recognized', packs: [pack], confidence };
    },
    mount: ({ path, dir }: Args) => mount(String(path ?? dir)),
    unmount({ id }: Args) {
      // A catalogue pack gets the same refusal as an unknown id, so this command can't delete one.
      if (!packs.get(String(id))?.user) throw new Refused('not_found', '没有挂载这个库');
      packs.delete(String(id));
      changed(String(id), 'unmounted');
      return { unmounted: true };
    },
  };
}
