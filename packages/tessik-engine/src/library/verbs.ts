/*
 * Answers requests to the sound library, each under the name of a verb. libraryVerbs builds a
 * table of functions that share one Locations, one Packs and the shelf; libraryMethods publishes
 * each key as `library.<verb>`. A request then passes through answerOf, which picks the function,
 * cleans what agents send, finds the song and turns refusals and file errors into replies.
 * Mounting, unmounting and migrating end in `changed`, so that later verbs and listeners learn of
 * the new state. The verbs about a song rest on usedBy, which pairs tracks with packs.
 */
import { existsSync, statSync } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join } from 'node:path';
import {
  cleanLibraryArgs,
  type LibraryReply,
  type LibraryRequest,
  TessikError,
  USER_ONLY_COMMANDS,
} from '@lumivane/core/music';
import { type Call, type Context, isAgent, type Methods, type Song } from '../engine/index.ts';
import { creditOf, isMeasured, measureRange } from '../singer/index.ts';
import { locatorOf } from '../sound/index.ts';
import { soundsIn } from './assets.ts';
import { Locations } from './locations.ts';
import { BUILT_IN, type Pack, Packs, readPack } from './packs.ts';
import { clearPreviews, previewOf, previewsBytes } from './phrase.ts';
import { Refused } from './refused.ts';
import { licenseOf, listed, nameOf, packRow, rightsOf } from './rows.ts';
import { shelfOf } from './shelf.ts';

type Args = Record<string, unknown>;

/**
 * Tries the names in order and takes the first value that is a non-empty string: for 'dir', 'path'
 * and { dir: '', path: '/a' } it gives '/a'. Numbers and other types count as missing, and the
 * refusal mentions the first name alone.
 */
const textIn = (args: Args, ...names: string[]): string => {
  const value = names.map((name) => args[name]).find((one) => typeof one === 'string' && one !== '');
  if (typeof value === 'string') return value;
  throw new Refused('bad_request', `${names[0]} is missing`);
};

/**
 * The order of the checks matters: existsSync would resolve a relative path against the working
 * directory of the process, so such a path is refused before the disk is asked. The root is
 * recognised by being its own parent, as dirname('/') is '/'.
 */
function placeIn(args: Args, ...names: string[]): string {
  const path = textIn(args, ...names);
  if (!isAbsolute(path)) throw new Refused('io', 'The path is not absolute');
  if (!existsSync(path)) throw new Refused('not_found', path);
  // Everything on the computer is no sound library.
  if (dirname(path) === path) throw new Refused('io', path);
  return path;
}

/**
 * In bytes, 1,048,576, compared with the file itself. The base64 text sent to the page is about a
 * third longer.
 */
const LARGEST_PICTURE = 2 ** 20;

/** A singer's portrait, as an address that a page can show. */
async function pictureOf({ voices }: Pack): Promise<{ picture?: string }> {
  // The first voice with a picture decides. If its file turns out unusable, the others are not
  // tried and the pack has no picture.
  const file = voices.find(({ picture }) => picture)?.picture;
  // A file that cannot be examined gives undefined, and an empty one gives 0; both end in an
  // answer without a picture instead of an error.
  const size = file ? (await stat(file).catch(() => undefined))?.size : undefined;
  if (!file || !size || size > LARGEST_PICTURE) return {};
  // The media type is image/jpeg, so 'Face.JPG' has to become 'jpeg'; other extensions are used as
  // they are, in lower case.
  const kind = extname(file).slice(1).toLowerCase().replace('jpg', 'jpeg');
  return { picture: `data:image/${kind};base64,${await readFile(file, 'base64')}` };
}

/** So many singers of a pack are listened to while somebody waits for its details. */
const MOST_HEARD = 8;

const noticeOf = (names: readonly string[], lang: 'zh' | 'en') =>
  ({
    zh: `不许商用的声音：${names.join('、')}`,
    en: `Not for commercial use: ${names.join(', ')}`,
  })[lang];

/**
 * One sound file or one voice is enough.
 */
async function hasSounds(path: string): Promise<boolean> {
  const { files, voices } = await soundsIn(path);
  return files.length + voices.length > 0;
}

/** There is no catalogue to download from, and so nothing to install, to update or to check. */
const NEEDS_CATALOGUE = `repair confirmRequest rejectRequest pause resume cancel clearFinished remove verify clean
  updateCatalog installMissing forgetFingerprint restoreFingerprint`.split(/\s+/);

/**
 * The objects made here live as long as the table, so what one verb makes `packs` forget affects
 * the next verb too. `lang` stays a function and is asked anew for each answer.
 */
export function libraryVerbs(context: Context): Record<string, (args: Args, call: Call, song?: Song) => unknown> {
  const locations = new Locations(context);
  const packs = new Packs(context, locations);
  const shelf = shelfOf(context);
  const lang = context.lang;

  async function packNamed(args: Args): Promise<Pack> {
    const id = textIn(args, 'pack');
    const pack = (await packs.all()).find((one) => one.id === id);
    if (pack) return pack;
    throw new Refused('not_in_catalog', id);
  }

  // Forgets before it emits, so that a listener that asks for the packs on hearing the event comes
  // after the forgetting.
  const changed = (pack: string, change: string) => {
    packs.forget();
    context.ports.emit({ ev: 'library', event: { event: 'libraryChanged', pack, change } });
  };

  // statSync throws if the path has vanished meanwhile; answerOf turns that error into an 'io'
  // reply. `matches` stays empty, as there is no catalogue to compare with.
  const recognition = (path: string) => ({ path, kind: statSync(path).isFile() ? 'file' : 'folder', matches: [] });

  // The search for sounds comes before shelf.mount, so a folder without them is refused while the
  // shelf is still untouched. The pack is then read under the id and name that the shelf returned,
  // and that id goes into the event.
  async function mount(path: string) {
    if (!(await hasSounds(path))) throw new Refused('not_in_catalog', 'There are no sounds here');
    const mounted = await shelf.mount(path);
    const { id, name, instruments } = await readPack(mounted.id, mounted.name, path, true);
    changed(id, 'mounted');
    return { id, name, path, instruments: instruments.map(({ entry, name: title }) => ({ entry, name: title })) };
  }

  /** The sounds that a song uses, by pack, and whether their files are there. */
  async function usedBy(song: Song | undefined) {
    if (!song) throw new Refused('no_project', 'no project');
    const locate = locatorOf(context, song);
    const all = await packs.all();
    // Each track yields one entry or none, so two tracks with the same instrument give two
    // entries; callers group them as they need.
    return Object.values(song.tables.tracks).flatMap((track) => {
      const { instrument, kind, vocal } = track;
      const { packId, path } = vocal?.voicebank ?? {};
      // Without a recorded voice the engine's own sings.
      if (kind === 'audio' || (kind === 'vocal' && !path)) return [];
      // A vocal track is judged by its voicebank, and packId is left out when it is empty. Other
      // tracks use the asset of their instrument, which may be undefined.
      const asset = kind === 'vocal' && path ? { ...(packId && { packId }), path } : instrument?.asset;
      const file = asset && locate(asset);
      // With an asset, a pack fits by its id or because the located file's path begins with the
      // pack's path. Without one, the track belongs to the built-in pack. `pack` stays undefined
      // if nothing fits, and callers must expect that.
      const pack = all.find(({ id, path }) =>
        asset ? id === asset.packId || (path !== null && !!file?.startsWith(path)) : id === BUILT_IN,
      );
      // A track without a file to look for counts as there, so only a path that was located and
      // does not exist is reported as missing.
      return [{ track, asset, pack, isThere: file === undefined || existsSync(file) }];
    });
  }

  /** Those that lie in the library, and not only beside it. */
  const ownPacks = async () => (await packs.all()).filter(({ location }) => location !== null);

  return {
    subscribe: () => ({ subscribed: true }),
    list: async (args) => listed(await packs.all(), args, lang(), await shelf.read()),
    async details(args) {
      const found = await packNamed(args);
      // With ten unmeasured singers, eight are measured now and two are left for a later request.
      const unheard = found.voices.filter(({ path }) => !isMeasured(path)).slice(0, MOST_HEARD);
      // A singer that cannot be measured is passed over, so that it does not cost the user the
      // whole answer.
      await Promise.all(unheard.map(({ path }) => measureRange(path).catch(() => undefined)));
      // `found` was read before the measuring. Forgetting and looking the pack up again lets the
      // answer use the new ranges; if nothing was measured, the first result serves.
      if (unheard.length > 0) packs.forget();
      const pack = unheard.length > 0 ? await packNamed(args) : found;
      const { favorites } = await shelf.read();
      const license = licenseOf(pack, lang());
      // The address comes from the first voice that has a licence, while authors and terms are
      // gathered from all voices. Joining nothing gives '', which `|| null` turns into null.
      return {
        ...packRow(pack, lang(), favorites),
        licenseDetail: {
          label: license,
          url: pack.voices.find((voice) => voice.license)?.license?.url ?? '',
          authors: pack.voices.flatMap(({ author }) => author ?? []),
          attribution: pack.voices.map(creditOf).join('\n') || null,
          text: pack.voices.flatMap(({ terms }) => terms ?? []).join('\n\n') || null,
        },
        terms: null,
        manual: null,
        instruments: pack.instruments,
        path: pack.path,
        ...(await pictureOf(pack)),
      };
    },
    plan: () => {
      throw new Refused('no_source');
    },
    install: () => {
      throw new Refused('no_source');
    },
    jobs: () => ({ jobs: [] }),
    requests: () => ({ requests: [] }),
    identify: (args) => recognition(placeIn(args, 'path')),
    // Tests each direct entry of the folder in turn, files as well as folders, and reports those
    // with sounds. A folder that cannot be listed is refused as 'io' with its path.
    async scanFolder(args) {
      const dir = placeIn(args, 'dir', 'path');
      const names = await readdir(dir).catch(() => {
        throw new Refused('io', dir);
      });
      const found = [];
      for (const name of names) if (await hasSounds(join(dir, name))) found.push(recognition(join(dir, name)));
      return { found };
    },
    // Does the same work as `mount` and only adds fields to its answer.
    async ingest(args) {
      const mounted = await mount(placeIn(args, 'path'));
      return { result: 'user-library', ...mounted, license: '', resembles: [] };
    },
    // Prefers 'path' to 'dir', the other way round from scanFolder; this counts when both are
    // given.
    mount: (args) => mount(placeIn(args, 'path', 'dir')),
    async unmount(args) {
      const id = textIn(args, 'id');
      const { mounts } = await shelf.read();
      // Without this check an unknown id would be filtered out of nothing and still be announced
      // as unmounted.
      if (!mounts.some((one) => one.id === id)) throw new Refused('not_found', id);
      // Filters the mounts handed to the callback, not those read above, so the change builds on
      // what the shelf holds at that moment.
      await shelf.change((stored) => ({ mounts: stored.mounts.filter((one) => one.id !== id) }));
      changed(id, 'unmounted');
      return { unmounted: true };
    },
    async favorite(args) {
      const { id } = await packNamed(args);
      const { favorites } = await shelf.change((stored) => {
        // Taking the id out first keeps it from appearing twice and moves a repeated favourite to
        // the end: 'a' added to ['a', 'b'] gives ['b', 'a']. Only `on: false` removes; leaving
        // `on` out adds.
        const others = stored.favorites.filter((one) => one !== id);
        return { favorites: args.on === false ? others : [...others, id] };
      });
      return { favorites };
    },
    favorites: async () => ({ favorites: (await shelf.read()).favorites }),
    async touch(args) {
      // Pack 'p' with entry 'e' is remembered as 'p#e', and without an entry as 'p'. The pack is
      // not looked up here.
      const entry = typeof args.entry === 'string' && args.entry !== '' ? `#${args.entry}` : '';
      await shelf.touch(textIn(args, 'pack') + entry);
      return { ok: true };
    },
    recents: async () => ({ recents: (await shelf.read()).recents }),
    async preview(args, call) {
      const pack = await packNamed(args);
      // Falls back to the first instrument, which is right only if no entry was asked for. The
      // next line therefore refuses an entry that was named but not found, and also a pack without
      // instruments.
      const one = pack.instruments.find(({ entry }) => entry === args.entry) ?? pack.instruments[0];
      if (!one || (args.entry !== undefined && one.entry !== args.entry)) throw new Refused('not_installed');
      return previewOf(context, pack, one, call);
    },
    async clearPreviews() {
      // Measured before the clearing, since the answer tells how much there was.
      const bytes = await previewsBytes(context);
      await clearPreviews(context);
      return { bytes };
    },
    locations: async () => ({ locations: await locations.all(), pendingMigrations: [] }),
    // For an absolute path the parent must exist: '/a/new' passes if '/a' is there. A path that
    // already exists goes through placeIn as well, which refuses the root.
    addLocation(args) {
      const path = textIn(args, 'path');
      // The folder itself may still have to be made.
      if (isAbsolute(path) && !existsSync(dirname(path))) throw new Refused('not_found', path);
      return locations.add(existsSync(path) ? placeIn(args, 'path') : path);
    },
    removeLocation: async (args) => ({ locations: await locations.remove(textIn(args, 'id')) }),
    setDefaultLocation: async (args) => ({ locations: await locations.setDefault(textIn(args, 'id')) }),
    async migrate(args) {
      const { id } = await packNamed(args);
      // A mounted pack can be found by name yet has no location, so there is nothing in the
      // library to move.
      if (!(await ownPacks()).some((one) => one.id === id)) throw new Refused('not_in_catalog', id);
      const moved = await locations.move(id, textIn(args, 'to'));
      // Comes after the awaited move, so a move that fails announces no change.
      changed(id, 'migrated');
      return moved;
    },
    cancelMigration: (args) => ({ canceling: locations.cancel(textIn(args, 'pack')) }),
    async recoverMigrations() {
      await locations.tidy();
      return { results: [] };
    },
    abortMigration: () => ({ aborted: true }),
    async usage() {
      // ownPacks returns a fresh array from filter, so sorting in place does not disturb the list
      // that `packs` gave. The largest come first, and the packs within each location keep that
      // order.
      const own = (await ownPacks()).sort((a, b) => b.bytes - a.bytes);
      const sum = (some: readonly Pack[]) => some.reduce((bytes, pack) => bytes + pack.bytes, 0);
      // Nothing is downloaded here, so these sizes are zero for every location.
      const none = { downloadsBytes: 0, stagingBytes: 0, reclaimableBytes: 0 };
      const places = (await locations.all()).map((place) => {
        const held = own.filter(({ location }) => location === place.id);
        return { ...place, packsBytes: sum(held), ...none, packs: held.map(({ id, bytes }) => ({ id, bytes })) };
      });
      return {
        locations: places,
        totalBytes: sum(own),
        previewsBytes: await previewsBytes(context),
        mounts: (await shelf.read()).mounts,
      };
    },
    async missing(_, __, song) {
      const gone = (await usedBy(song)).filter(({ isThere }) => !isThere);
      // Uses of the same file in the same pack fall together: two tracks that miss 'p:x' become
      // one item with two track ids.
      const byFile = Map.groupBy(gone, ({ asset }) => `${asset?.packId ?? ''}:${asset?.path}`);
      const items = [...byFile.values()].map((uses) => {
        const [{ asset, pack }] = uses;
        const id = asset?.packId ?? pack?.id ?? '';
        // Without a known pack the name is the pack id or, failing that, the folder of the file:
        // '/s/Flute/a' gives 'Flute'. Whether the pack is known also decides entry, tier and
        // reason.
        return {
          pack: id,
          packName: pack ? nameOf(pack, lang()) : id || basename(dirname(asset?.path ?? '')),
          path: asset?.path ?? '',
          entry: pack ? (asset?.path ?? null) : null,
          tier: pack ? 1 : null,
          reason: pack ? 'instrument-missing' : 'unknown-pack',
          tracks: uses.map(({ track }) => track.id),
        };
      });
      // Both lists are the same, since no missing file can be fetched without a catalogue.
      return { missing: items, unresolvable: items, requests: [], plans: [], downloadBytes: 0 };
    },
    async audit(_, __, song) {
      // Grouping by the pack object works because usedBy takes all its packs from one reading.
      // Tracks without a known pack gather under undefined and are dropped below.
      const used = Map.groupBy(await usedBy(song), ({ pack }) => pack);
      const found = [...used].flatMap(([pack, uses]) => {
        if (!pack) return [];
        const tracks = uses.map(({ track, asset }) => ({
          id: track.id,
          name: track.name,
          path: asset?.path ?? '',
          entry: asset?.path ?? '',
        }));
        const { id, userSupplied } = pack;
        const license = licenseOf(pack, lang());
        const plain = { tier: 1, installed: true, ...rightsOf(pack), terms: null };
        return [{ id, name: nameOf(pack, lang()), license, userSupplied, tracks, ...plain }];
      });
      const restricted = found.filter(({ restrictions }) => restrictions.includes('non-commercial'));
      const names = restricted.map(({ name }) => name);
      // commercialOk speaks of the packs listed here; tracks whose pack is unknown have no part in
      // it. One pack with the restriction 'non-commercial' is enough to make it false and to fill
      // the notice.
      return {
        packs: found,
        restricted: restricted.map(({ id, restrictions, ...pack }) => ({
          ...pack,
          pack: id,
          restrictions: ['non-commercial'],
          allRestrictions: restrictions,
        })),
        commercialOk: restricted.length === 0,
        exportNotice: restricted.length > 0 ? noticeOf(names, lang()) : '',
        needsAttribution: found.some(({ needsAttribution }) => needsAttribution),
      };
    },
    async credits(_, __, song) {
      // The set credits a pack once, however many tracks use it, and `?? []` drops tracks without
      // a pack. A pack with singers gets a line for each of them, another pack a single line with
      // its licence.
      const used = new Set((await usedBy(song)).flatMap(({ pack }) => pack ?? []));
      const lines = [...used].flatMap((pack) =>
        pack.voices.length > 0 ? pack.voices.map(creditOf) : [`${nameOf(pack, lang())} (${licenseOf(pack, lang())})`],
      );
      return { text: lines.join('\n') };
    },
    catalog: async () => ({
      serial: 0,
      version: '',
      source: 'none',
      packs: (await packs.all()).length,
      updateUrl: null,
      officialKeys: 0,
      trustedKeys: 0,
    }),
    ...Object.fromEntries(
      NEEDS_CATALOGUE.map((verb) => [
        verb,
        () => {
          throw new Refused('unsupported', verb);
        },
      ]),
    ),
  };
}

export type Verbs = ReturnType<typeof libraryVerbs>;

/** Runs a verb; what it refuses is an answer. */
export async function answerOf(
  context: Context,
  verbs: Verbs,
  verb: string,
  { args = {}, project, actor = 'human' }: LibraryRequest,
  call: Call,
): Promise<LibraryReply> {
  try {
    // Looks at own keys only, so that a name such as 'toString', which every object inherits, is
    // not taken for a verb.
    const run = Object.hasOwn(verbs, verb) ? verbs[verb] : undefined;
    if (!run) throw new Refused('unsupported', verb);
    if (isAgent(actor) && (USER_ONLY_COMMANDS.has(verb) || verb === 'subscribe')) throw new Refused('needs_user', verb);
    // Agents' arguments are cleaned before the verb sees them; a person's go in as sent, which is
    // why the verbs check types themselves.
    const given = isAgent(actor) ? cleanLibraryArgs('tessik_library', args) : args;
    const song = project === undefined ? undefined : context.songs.get(project);
    return { ok: true, result: await run(given, call, song) };
  } catch (error) {
    // Once the call is aborted, the abort is thrown on, whatever error it caused in the verb, and
    // no reply is made.
    call.signal.throwIfAborted();
    if (error instanceof Refused || error instanceof TessikError)
      return {
        ok: false,
        error: {
          code: error.code,
          message: error.message,
          ...('detail' in error && error.detail ? { detail: error.detail } : {}),
        },
      };
    // Errors from the file system carry a code and become 'io', or 'disk' when no space is left
    // (ENOSPC). An error without a code is no expected answer and is thrown on.
    const { code, message } = error as NodeJS.ErrnoException;
    if (code === undefined) throw error;
    return { ok: false, error: { code: code === 'ENOSPC' ? 'disk' : 'io', message } };
  }
}

export const libraryMethods = (context: Context, verbs: Verbs): Methods =>
  Object.fromEntries(
    Object.keys(verbs).map((verb) => [
      `library.${verb}`,
      (request: LibraryRequest, call: Call) => answerOf(context, verbs, verb, request, call),
    ]),
  );
