/*
 * Puts the parts of the pretend library together and answers commands through the same port shape
 * as a real one. A call looks its name up in `commands`, runs it on the shared shelf of packs and
 * returns a copy of the result, or a refusal as an error answer. `host` stands in for what the
 * platform does with pages, folders and sounds, and `ctl` lets a test or preview set states, plan
 * failures and move the clock. Time passes for the jobs only through `ctl.advance`.
 */
import type { LocationPick } from '@lumivane/core/channels';
import type { LibraryPort, PackState } from '@lumivane/core/music';
import { createInstalling, FINGERPRINT } from './installing.ts';
import { createJobs } from './jobs.ts';
import { createLocations } from './locations.ts';
import { ownFileCommands } from './own-files.ts';
import { detailsOf, listOf } from './rows.ts';
import { type Args, createShelf, Refused } from './shelf.ts';
import { silentWav } from './silent-wav.ts';
import { auditOf, creditsOf, missingOf, type Use } from './song.ts';

/**
 * The longest slice of time, in milliseconds, that `advance` hands on at once.
 */
const LONGEST_STEP = 150;

/** An instrument library in the page, for the browser preview. Its clock moves only when told. */
export function createLibraryFixture(big = false) {
  const shelf = createShelf(big);
  const { packs, emit, packNamed, changed } = shelf;
  // Jobs and places need each other. `places` is read inside a function because it is declared on
  // the next line; reading it directly here would throw.
  const jobs = createJobs(shelf, () => places.main().id);
  const places = createLocations(packs, emit, (code, message) => new Refused(code, message), jobs.isBusy);
  const { planOf, install, request, commands: installCommands } = createInstalling(shelf, jobs, places.main);
  // Newest first, with at most one entry for a key.
  let recents: { key: string; at: number }[] = [];
  let uses: Use[] = [];
  let sign = { official: 0, trusted: 0, source: 'builtin' };
  /** What fails once, the next time. */
  const faults = new Set<'favorite' | 'restore'>();
  // `delete` returns true only if the name was in the set, so one call both tests the fault and
  // uses it up.
  const takeFault = (name: 'favorite' | 'restore') => faults.delete(name);

  const missing = () => missingOf(packs, uses, (wanted) => planOf({ ...wanted }));
  const favorites = () => ({ favorites: [...packs.values()].filter(({ favorite }) => favorite).map(({ id }) => id) });

  // Later spreads and entries win when names collide, so a command added here must not reuse a
  // name from the parts by accident.
  const commands: Record<string, (args: Args) => unknown> = {
    ...places.commands,
    ...jobs.commands,
    ...installCommands,
    ...ownFileCommands(shelf, jobs),
    subscribe: () => ({ subscribed: true }),
    list: (args) =>
      listOf(
        [...packs.values()],
        args,
        recents.map(({ key }) => key),
      ),
    details: (args) => detailsOf(packNamed(args)),
    favorite(args) {
      const pack = packNamed(args);
      // Refused before the pack is touched, so a failed call leaves the favourite as it was.
      if (takeFault('favorite')) throw new Refused('io', '写不进去');
      // Leaving `on` out counts as switching the favourite on.
      pack.favorite = args.on !== false;
      return favorites();
    },
    favorites,
    touch({ pack, entry }) {
      // A pack and one of its instruments are separate entries: 'fixture.keys' and
      // 'fixture.keys#ep1' can both be in the list.
      const key = entry === undefined ? String(pack) : `${pack}#${entry}`;
      // The old entry is dropped before the new one goes in front, so using something again moves
      // it up instead of listing it twice.
      recents = [{ key, at: jobs.now() }, ...recents.filter((one) => one.key !== key)];
      return { ok: true };
    },
    recents: () => ({ recents }),
    preview(args) {
      const pack = packNamed(args);
      // An unknown entry and one that isn't installed get the same refusal.
      if (!pack.insts.some(({ entry, installed }) => entry === args.entry && installed))
        throw new Refused('not_installed', '没安装');
      places.previewed();
      const path = `/fixture/library/previews/${pack.id}/${args.entry}.wav`;
      return { path, cached: false, sampleRate: 44_100, seconds: 0.2, peak: 0 };
    },
    verify(args) {
      const { id } = packNamed(args);
      // A pack with no recorded damage has two empty lists and passes.
      const { missing = [], corrupted = [] } = shelf.damaged.get(id) ?? {};
      return { pack: id, ok: missing.length + corrupted.length === 0, checked: 20, missing, corrupted, extra: [] };
    },
    missing,
    audit: () => auditOf(packs, uses),
    credits: () => ({ text: creditsOf(packs, uses) }),
    installMissing({ acceptedTerms }) {
      const terms = (acceptedTerms ?? {}) as Record<string, string>;
      // Packs are tried one by one and a refusal becomes that pack's outcome, so one that lacks
      // space or a download doesn't keep the others from being queued.
      const outcomes = missing().requests.map(({ pack }) => {
        try {
          return { pack, jobs: install({ pack, acceptedTerms: terms[pack] }).jobs, error: null };
        } catch (error) {
          if (error instanceof Refused) return { pack, jobs: null, error: error.error };
          // Anything but a refusal is a programming error and stops the whole command.
          throw error;
        }
      });
      return { outcomes };
    },
    forgetFingerprint(args) {
      packNamed(args);
      return { forgotten: true, previous: FINGERPRINT };
    },
    restoreFingerprint({ fingerprint = null }) {
      if (takeFault('restore')) throw new Refused('io', '备份指纹读不出来');
      return { restored: true, fingerprint };
    },
    catalog() {
      // keys(2, 'key') gives key0 and key1; a count of 0 gives an empty list.
      const keys = (count: number, name: string) => Array.from({ length: count }, (_, i) => `${name}${i}`);
      return {
        ...{ serial: 1, version: '夹具 2026.11', source: sign.source, packs: packs.size, updateUrl: null },
        officialKeys: keys(sign.official, 'key'),
        trustedKeys: keys(sign.trusted, 'test'),
      };
    },
    updateCatalog: () => ({ result: 'up-to-date', serial: 1 }),
  };

  const port: LibraryPort = {
    async call(command, ...rest) {
      const [args = {}] = rest as [args?: Args];
      try {
        // An own-property test, so inherited names such as 'toString' are refused like other
        // unknown commands.
        if (!Object.hasOwn(commands, command)) throw new Refused('unsupported', `夹具不答 ${command}`);
        // The copy keeps the caller from holding live packs and jobs that change as the clock
        // moves. Awaiting inside the `try` also catches refusals from commands that return a
        // promise.
        return structuredClone({ ok: true as const, result: (await commands[command](args)) as never });
      } catch (error) {
        if (error instanceof Refused) return structuredClone({ ok: false as const, error: error.error });
        throw error;
      }
    },
    subscribe(handler) {
      shelf.listeners.add(handler);
      // The returned function ends the subscription of this handler.
      return () => void shelf.listeners.delete(handler);
    },
  };

  const opened: string[] = [];
  const revealed: string[] = [];
  let nextFolder: string | null = '/fixture/second';
  return {
    port,
    host: {
      openUrl: async (address: string) => void opened.push(address),
      async pickFolder(): Promise<LocationPick | null> {
        // This one path plays the refused folder; null plays a closed picker, and other paths are
        // accepted with the library's folder name added.
        if (nextFolder === '/fixture/library') return { refused: 'vault' };
        return nextFolder === null ? null : { path: `${nextFolder}/Lumivane Instruments` };
      },
      reveal: async (path: string) => void revealed.push(path),
      previewUrl: async () => URL.createObjectURL(new Blob([silentWav()], { type: 'audio/wav' })),
    },
    ctl: {
      advance(ms: number) {
        // Time is cut up so that a job passes through its stages instead of jumping over them:
        // advance(400) makes steps of 150, 150 and 100. Zero or less makes none.
        for (let rest = ms; rest > 0; rest -= LONGEST_STEP) {
          const step = Math.min(LONGEST_STEP, rest);
          places.step(step);
          jobs.step(step);
        }
      },
      now: jobs.now,
      jobs: () => structuredClone(jobs.all()),
      fail: jobs.fail,
      request,
      project(next: Use[]) {
        uses = next;
      },
      setState(id: string, state: PackState) {
        const pack = packNamed({ pack: id });
        pack.state = state;
        // Flags follow 'installed' alone: every other state, 'update' and 'partial' included,
        // clears them and is announced as 'removed'.
        for (const inst of pack.insts) inst.installed = state === 'installed';
        changed(id, state === 'installed' ? 'installed' : 'removed');
      },
      damage(id: string, missing = 3, corrupted = 1) {
        const files = (count: number, mark: string) =>
          Array.from({ length: count }, (_, i) => `samples/${mark}${i}.flac`);
        // `verify` reports these files until a job for the pack finishes, which clears them.
        shelf.damaged.set(id, { missing: files(missing, 'm'), corrupted: files(corrupted, 'c') });
      },
      setIssues(id: string, issues: string[]) {
        packNamed({ pack: id }).issues = issues;
      },
      setCatalogSign(official: number, trusted: number, source: string) {
        sign = { official, trusted, source };
      },
      failNextFavorite: () => void faults.add('favorite'),
      failNextRestore: () => void faults.add('restore'),
      setPartials: places.setPartials,
      emit,
      noInstrumentList(id: string) {
        packNamed({ pack: id }).wholeOnly = true;
      },
      setFree(bytes: number | null) {
        // Null means the free space is unknown, and the plan then doesn't block for lack of it.
        places.main().freeBytes = bytes;
      },
      setNextFolder(path: string | null) {
        nextFolder = path;
      },
      opened: () => [...opened],
      revealed: () => [...revealed],
      accepted: () => [...shelf.accepted],
    },
  };
}
