/*
 * Runs the app store against a library held in memory: opening it, switching modes, following
 * links by name, and undo. Before each test the store goes back to its first state and `files`
 * gets a fresh library. Tests then open it, usually through `init` with what `platform` builds,
 * and read the outcome through `app()`. Promises that hold back reads or writes play a slow disk,
 * which is how the order of overlapping work is checked.
 */
import { cardKey } from '@lumivane/core/formats';
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { registerLayer } from '../../kit/controls/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { installGlobalKeys, installUndoKeys } from './global-keys.ts';
import {
  openSourceByName,
  registerMode,
  registerUndoScope,
  runUndo,
  setAppMode,
  switchMode,
  useAppStore,
} from './index.ts';
import { lastScreen } from './opening/last-screen.ts';
import { rememberPlaces } from './opening/restore-screen.ts';
import { followTyping, useIsTyping, useUnsaved } from './saving/unsaved.ts';
import { startFrame } from './start.ts';
import { registerView, viewsFor } from './views.ts';

const app = useAppStore.getState;
/**
 * Taken at import, before a test has changed anything. Passing it to `setState` with `true`
 * replaces the whole state instead of merging, so no field set by an earlier test survives.
 */
const initial = app();
let stop: () => void;
let files: MemoryFS;
let announce: (paths: string[]) => void;

/**
 * Reads `files` at the moment of the call. A test that swaps `files` must build a new platform
 * afterwards, or the store would keep working on the former library. What is given in `more` comes
 * last and wins.
 */
const platform = (more: Partial<Platform> = {}): Platform => ({
  os: 'linux',
  shell: 'desktop',
  fs: files,
  currentVault: async () => '/data/lumivane/Library',
  chooseVault: async () => '/elsewhere/Library',
  openFiles: async () => [],
  onVaultChanged: (handler) => {
    // Kept so that a test can report changed paths as if another window had written them.
    announce = handler;
    return () => {};
  },
  ...more,
});

/** A library with two sets that both have a source named `same.md`. */
async function library(): Promise<MemoryFS> {
  const fs = new MemoryFS();
  const vault = new Vault(fs, false);
  await vault.createSet('logic');
  await vault.createSet('music');
  // `Two.md` and `Two.txt` differ only in their ending, and `same.md` is put into both sets. The
  // link tests below depend on these near-duplicates.
  for (const name of ['one.md', 'Two.md', 'Two.txt', 'same.md'])
    await vault.importSource('music', name, new Uint8Array([35]));
  await vault.importSource('logic', 'same.md', new Uint8Array([35]));
  return fs;
}

beforeEach(async () => {
  // The last place outlives a reset of the store, so without this line a test would open where the
  // one before it ended.
  lastScreen.set({ screen: 'library', set: null, source: null, map: null, view: 'split' });
  useAppStore.setState(initial, true);
  files = await library();
  stop = rememberPlaces();
  registerMode({ id: 'zarize', label: () => '', icon: () => null });
});
afterEach(() => stop());

describe('opening a library', () => {
  it('names it, and returns to the last place', async () => {
    await app().init(platform());
    expect(app().vaultName).toBe('本机书库');
    app().openSet('music');
    const [, second] = app().vault?.sets.get('music')?.sources ?? [];
    app().openSource(second?.path ?? '');
    app().patch({ view: 'read' });

    // Stands for a new start of the window: the store is empty again, so the place that `init`
    // returns to can only come from what was remembered outside it.
    useAppStore.setState(initial, true);
    await app().init(platform());
    expect(app()).toMatchObject({ screen: 'set', set: 'music', source: second?.path, view: 'read' });
    expect(app().map).toBe(
      app()
        .vault?.mapsOf('music')
        .map(({ id }) => `music/${id}`)[0],
    );
  });

  it('opens a set at the source that its user has put first', async () => {
    await app().init(platform());
    // Only two of the four sources are given an order. The first of them is the one that opening
    // the set must choose.
    await app().vault?.setSourceOrder('music', ['same.md', 'one.md']);
    app().openSet('music');
    expect(app().source).toBe('sources/same.md');
  });

  it('leaves nothing of the former one, nor its error, when another is chosen', async () => {
    await app().init(platform());
    app().openSet('music');
    // Leftovers are planted in fields that belong to the first library. Each is then expected to
    // be null once the second has been opened.
    app().patch({ card: 'music/x', node: 'n', loadError: 'no disk', tagFilter: 'a' });
    files = new MemoryFS();
    await new Vault(files, false).createSet('new');
    useAppStore.setState({ platform: platform() });
    await app().chooseVault();
    expect(app()).toMatchObject({ vaultName: 'Library', loadError: null, screen: 'library', set: null, source: null });
    expect(app()).toMatchObject({ card: null, node: null, map: null, tagFilter: null });
    expect([...(app().vault?.sets.keys() ?? [])]).toEqual(['new']);
  });

  it('shows the one that was chosen last, though the one before it takes longer to read', async () => {
    // Holds on to the first library, since `files` is replaced below while this one is still being
    // listed.
    const slow = files;
    const disk = Promise.withResolvers<void>();
    const list = slow.list.bind(slow);
    vi.spyOn(slow, 'list').mockImplementation(async (path) => {
      await disk.promise;
      return list(path);
    });
    // Not awaited: the first opening hangs in `list` while the second runs to its end. Only then
    // is the disk released, so the late result arrives last and still must not replace `new`.
    const first = app().init(platform());
    files = new MemoryFS();
    await new Vault(files, false).createSet('new');
    await app().init(platform());
    disk.resolve();
    await first;
    expect([...(app().vault?.sets.keys() ?? [])]).toEqual(['new']);
  });

  it('keeps the reason when it fails', async () => {
    // Two prefixes are stacked here, that of the page channel and the inner `Error: `.
    // `cleanErrorText` takes them off in that order, which leaves `没有权限`.
    const currentVault = () =>
      Promise.reject(new Error("Error invoking remote method 'vault:current': Error: 没有权限"));
    await app().init(platform({ currentVault }));
    expect(app().loadError).toBe('没有权限');
  });

  it('waits on a phone that starts elsewhere, until reading is entered', async () => {
    lastScreen.set({ screen: 'set', set: 'music', source: null, map: null, view: 'map' });
    useAppStore.setState({ mode: 'zarize' });
    await app().init(platform({ shell: 'mobile' }));
    // The vault is there already but holds no sets, since in this mode the phone has not begun to
    // read. Only the switch to reading below brings the remembered set back.
    expect([app().set, app().vault?.sets.size]).toEqual([null, 0]);
    switchMode('reading');
    await vi.waitFor(() => expect(app()).toMatchObject({ set: 'music', screen: 'set', view: 'map' }));
    await vi.waitFor(() => expect(app().map, 'known only once the set is read').toMatch('music/'));
  });

  it('keeps no phone from its conversations, and shows there what has been read of it', async () => {
    lastScreen.set({ screen: 'set', set: 'music', source: null, map: null, view: 'map' });
    registerView('main', { id: 'shelf', label: () => '', component: () => null });
    const line = Promise.withResolvers<void>();
    const readText = files.readText.bind(files);
    // Holds back nothing but the cards. Sets and sources can thus be known while no card is, which
    // is the state examined until `line` is resolved.
    vi.spyOn(files, 'readText').mockImplementation(async (path) => {
      if (path.includes('/cards/')) await line.promise;
      return readText(path);
    });
    await app().init(platform({ shell: 'mobile', viaRemote: {} as never }));
    expect(viewsFor('main', app())).toEqual([]);
    switchMode('zarize');
    expect(viewsFor('main', app()).length).toBe(1);
    // The outline is enough to list the four sources of `music`, though the number of cards is
    // still 0.
    await app().vault!.readOutline();
    expect([app().vault?.sets.get('music')?.sources.length, app().vault?.cards.size]).toEqual([4, 0]);
    expect(app()).toMatchObject({ mode: 'zarize', screen: 'library', set: 'music' });
    switchMode('reading');
    expect([app().screen, viewsFor('main', app()).length]).toEqual(['set', 0]);
    // The overview needs no single set to be read, so its view is offered at once, while `music`
    // itself had none a line before.
    app().goLibrary();
    expect(viewsFor('main', app()).length).toBe(1);

    app().openSet('music');
    // Started before the cards are released and awaited after, so that the checks below see the
    // finished library.
    const whole = app().vault!.read();
    line.resolve();
    await whole;
    expect(viewsFor('main', app()).length).toBe(1);
    expect(app().vault?.cards.size).toBe(2);
  });

  it('opens the set that is wanted while the rest is still being read, and writes elsewhere only when all is there', async () => {
    lastScreen.set({ screen: 'set', set: 'music', source: null, map: null, view: 'read' });
    registerView('main', { id: 'shelf', label: () => '', component: () => null });
    const disk = Promise.withResolvers<void>();
    const readText = files.readText.bind(files);
    // Only the cards of `logic` wait. `music` can therefore open as a whole, with one card known
    // but the maps of both sets already there.
    vi.spyOn(files, 'readText').mockImplementation(async (path) => {
      if (path.startsWith('logic/cards/')) await disk.promise;
      return readText(path);
    });
    await app().init(platform());
    const vault = app().vault!;
    const setOf = (key: string) => key.split('/')[0];
    expect(app()).toMatchObject({ screen: 'set', set: 'music', view: 'read' });
    expect([[...vault.cards.keys()].map(setOf), vault.maps.size]).toEqual([['music'], 2]);
    expect(viewsFor('main', app()).length).toBe(1);
    app().openSet('logic');
    expect(viewsFor('main', app())).toEqual([]);
    app().goLibrary();

    const [card] = vault.cards.values();
    const text = () => files.files.get(`music/cards/${card!.id}.md`);
    // Touches a card of `music`, which has been read, so it is written without waiting for
    // `logic`.
    await app().edit('', (overlay) => overlay.putCard({ ...card!, title: 'At once' }));
    expect(text()).toContain('At once');
    const writing = app().edit('', (overlay) => {
      // `allCards` asks about the whole library, so this edit cannot finish before `logic` is
      // read. The second card comes from there, and only with it does the length exceed 1 and the
      // title become `Later`.
      if (overlay.allCards().length > 1) overlay.putCard({ ...card!, title: 'Later' });
    });
    // Gives a write that came too early the time to show itself in the file.
    await new Promise((done) => setTimeout(done, 20));
    expect(text()).toContain('At once');
    expect(useUnsaved.getState().size, 'changes for which the window waits before it closes').toBe(1);
    // Queued behind the edit that waits, and followed by an undo. Once the disk is released the
    // three run in order: `Later`, `Undone`, then back to `Later`.
    const renaming = app().edit('', (overlay) => overlay.putCard({ ...card!, title: 'Undone' }));
    const undone = runUndo(false);
    disk.resolve();
    await Promise.all([writing, renaming, undone]);
    expect(text()).toContain('Later');
    expect([app().screen, vault.cards.size]).toEqual(['library', 2]);
  });

  it('shows itself on a phone with the contents of its first view, and without them when they take long', async () => {
    vi.stubGlobal('matchMedia', () => new EventTarget());
    vi.stubGlobal('ResizeObserver', class {});
    const prepare = vi.fn<() => Promise<void>>();
    registerView('main', { id: 'first', label: () => '', component: () => null, order: -1, prepare });
    // In the first round the contents arrive and the window shows. In the second the promise is
    // never resolved, so `show` is called only if the start gives up waiting by itself.
    for (const late of [false, true]) {
      const read = Promise.withResolvers<void>();
      // The reset also forgets the calls of the round before. Otherwise `toHaveBeenCalled` would
      // hold at once in the second round.
      prepare.mockReset().mockReturnValue(read.promise);
      const show = vi.fn();
      const end = startFrame(platform({ shell: 'mobile', viaRemote: {} as never }), show);
      await vi.waitFor(() => expect(prepare).toHaveBeenCalled());
      await Promise.resolve();
      expect(show).not.toHaveBeenCalled();
      if (!late) read.resolve();
      await vi.waitFor(() => expect(show).toHaveBeenCalled());
      end();
    }
    // Registered views are not part of the store and outlast its reset, so `first` is registered
    // again with a condition that never holds.
    registerView('main', { id: 'first', label: () => '', component: () => null, when: () => false });
  });

  it('stays with the bots on a phone’s page that is loaded anew, and with a book only where it renews itself', async () => {
    registerMode({ id: 'bot', label: () => '', icon: () => null });
    // Each row gives the mode that was left, the one found after loading anew, and whether the
    // page renewed itself. Leaving `reading` leads to `zarize` without a renewal, but back to
    // `reading` with one.
    for (const [left, found, renewed] of [
      ['bot', 'bot', false],
      ['reading', 'zarize', false],
      ['reading', 'reading', true],
    ] as const) {
      const open = async () => {
        const show = vi.fn();
        const end = startFrame(platform({ shell: 'mobile', viaRemote: { renewed } as never }), show);
        await vi.waitFor(() => expect(show).toHaveBeenCalled());
        return end;
      };
      const end = await open();
      switchMode(left);
      end();
      // The mode is wiped between the two starts, so the second can know it only from something
      // kept outside the store.
      useAppStore.setState(initial, true);
      (await open())();
      expect(app().mode).toBe(found);
    }
    sessionStorage.clear();
  });

  it('reads what changed outside, and tells the page at once', async () => {
    const heard = vi.fn();
    window.addEventListener('kq:files-changed', heard);
    await app().init(platform());
    // Written through a second vault on the same files, so the vault of the store knows nothing of
    // it until `announce` is called.
    await new Vault(files, false).createSet('third');
    announce(['third']);
    // There is no waiting between `announce` and this check: the page must hear of the paths
    // before the vault has read them.
    expect(heard.mock.lastCall?.[0].detail).toEqual(['third']);
    await vi.waitFor(() => expect(app().vault?.sets.has('third')).toBe(true));
  });
});

describe('switchMode', () => {
  it('comes back to the open set, unless it is gone', async () => {
    await app().init(platform());
    app().openSet('music');
    switchMode('zarize');
    expect(app()).toMatchObject({ mode: 'zarize', screen: 'library' });
    switchMode('reading');
    expect(app().screen).toBe('set');
    switchMode('zarize');
    // The set goes while another mode is shown. Coming back must then fall to the overview instead
    // of opening a set that no longer exists.
    await app().vault?.deleteSet('music');
    switchMode('reading');
    expect(app().screen).toBe('library');
  });

  it('returns to the overview when the mode shows already', async () => {
    await app().init(platform());
    app().openSet('music');
    switchMode('reading');
    // Only the screen changes. `set` keeps its value, so the overview can still tell which set was
    // open.
    expect(app()).toMatchObject({ screen: 'library', set: 'music' });
    setAppMode('reading');
  });

  it('takes no sign from a text that a Mac keyboard types with Option and a digit', () => {
    document.documentElement.dataset.os = 'mac';
    const uninstall = installGlobalKeys();
    const field = document.body.appendChild(document.createElement('textarea'));
    // Both events have the same `code` and Option held, and differ only in `key`. `|` is a sign
    // that someone types, so the mode stays; `¡` counts as the shortcut and leads to `reading`.
    // The mode is set back each time, so one key cannot decide the result of the next.
    const modeAfter = (key: string) => {
      useAppStore.setState({ mode: 'zarize' });
      field.dispatchEvent(new KeyboardEvent('keydown', { key, code: 'Digit1', altKey: true, bubbles: true }));
      return app().mode;
    };
    expect(['|', '¡'].map(modeAfter)).toEqual(['zarize', 'reading']);
    field.remove();
    uninstall();
    delete document.documentElement.dataset.os;
  });
});

describe('openSourceByName', () => {
  // Rows give the open set, the link and the source found. `folder/TWO#part` loses its folder and
  // part, ignores capitals and is found in the other set. `two.txt` prefers its own ending, while
  // `one.pdf`, which has no such file, settles for `one.md`.
  it.each([
    ['logic', 'folder/TWO#part', 'Two.md'],
    ['logic', 'two.txt', 'Two.txt'],
    ['music', 'one.pdf', 'one.md'],
    ['logic', 'music/same.md', 'same.md'],
    ['music', 'a/gone.md', null],
  ])('from %s to %s', async (set, target, found) => {
    await app().init(platform());
    app().openSet(set);
    app().patch({ view: 'map' });
    openSourceByName(set, target);
    if (found) expect(app()).toMatchObject({ set: 'music', source: `sources/${found}`, view: 'split' });
    else await vi.waitFor(() => expect(app().toast?.text).toBe('书库里没有「gone.md」'));
  });

  // With several files named `index.md`, the place of the linking source decides. From `a/one.md`
  // a bare `index` means the one beside it, and `../b/index.md` is resolved from there. `b/index`
  // from `deep/b` has no match beside it and is taken from the top folder.
  it.each([
    ['index', 'sources/a/one.md', 'a/index.md'],
    ['../b/index.md', 'sources/a/one.md', 'b/index.md'],
    ['deep/b/index', undefined, 'deep/b/index.md'],
    ['b/index', 'sources/deep/b/one.md', 'b/index.md'],
    ['index', undefined, 'index.md'],
  ])('tells files of one name apart: %s in %s', async (target, from, found) => {
    for (const folder of ['a/', 'b/', 'deep/b/', '']) await files.writeText(`music/sources/${folder}index.md`, '#');
    await app().init(platform());
    openSourceByName('music', target, from);
    expect(app().source).toBe(`sources/${found}`);
  });

  // A `#` may belong to the name or begin a part. `C# notes#Types/Enums` is cut at the second one,
  // so neither `C.md` nor `Enums.md` may win. Exact capitals come first: `readme` goes to
  // `z/readme.md` although `README.md` lies at the top.
  it.each([
    ['C# notes#Types/Enums', 'C# notes.md'],
    ['../F#/index.md#start', 'F#/index.md'],
    ['C', 'C.md'],
    ['README', 'README.md'],
    ['readme', 'z/readme.md'],
    ['Why: so late?', 'Why- so late-.md'],
  ])('tells signs and capitals of names apart: %s', async (target, found) => {
    for (const file of [
      'C# notes',
      'F#/index',
      'C',
      'a/Readme',
      'README',
      'z/readme',
      'Why- so late-',
      'index',
      'Enums',
    ])
      await files.writeText(`music/sources/${file}.md`, '#');
    await app().init(platform());
    openSourceByName('music', target, 'sources/deep/one.md');
    expect(app().source).toBe(`sources/${found}`);
  });

  it('does not deny what is there as something else', async () => {
    await app().init(platform());
    // `Music` matches a set and no source, so the message says that links open only sources
    // instead of claiming that nothing is there.
    openSourceByName('logic', 'Music');
    await vi.waitFor(() => expect(app().toast?.text).toBe('「Music」不是原文，链接只打开原文'));
  });

  it('misses nothing that a phone has yet to read', async () => {
    useAppStore.setState({ mode: 'zarize' });
    await app().init(platform({ shell: 'mobile', viaRemote: {} as never }));
    // Nothing has been read at this point. The search has to wait for the library, and `toast:
    // null` shows that it did not report the file as missing meanwhile.
    openSourceByName('', 'one.md');
    await vi.waitFor(() => expect(app()).toMatchObject({ set: 'music', source: 'sources/one.md', toast: null }));
  });
});

it('says once that a card opens a later source of the same name', async () => {
  await app().init(platform());
  const vault = app().vault!;
  const keys: string[] = [];
  for (const excerpt of ['first', 'second']) {
    const card = await vault.edit('cut', (overlay) =>
      createCard(overlay, { set: 'music', kind: 'excerpt', excerpt, source: 'sources/one.md' }),
    );
    keys.push(cardKey(card));
  }
  app().jumpTo(keys[0]!);
  expect(app().toast).toBeNull();
  await vault.deleteSource('music', 'sources/one.md');
  // Same path but another content, so the cards cut from the former file now point to a source
  // that only shares its name.
  await vault.importSource('music', 'one.md', new Uint8Array([36]));
  app().jumpTo(keys[0]!);
  const { toast } = app();
  expect([app().source, toast?.text]).toEqual(['sources/one.md', expect.stringContaining('另一份「one.md」')]);
  app().jumpTo(keys[1]!);
  // Compares the object itself, not its text: the second card of the same source must not bring up
  // a new notice, even one with equal words.
  expect(app().toast).toBe(toast);
});

describe('runUndo', () => {
  const title = () =>
    app()
      .vault?.allMaps()
      .find(({ set }) => set === 'logic')?.title;
  // The name serves both as the title and as the label of the undo step, so a label seen in a
  // conflict tells which step is being asked about.
  const rename = (name: string) =>
    app().edit(name, (overlay) => {
      const map = overlay.allMaps().find(({ set }) => set === 'logic');
      if (map) overlay.putMap({ ...map, title: name });
    });

  it('asks before it overwrites another window, and can skip the step', async () => {
    await app().init(platform());
    await rename('A');
    await rename('B');
    const other = new Vault(files, false);
    await other.load();
    const map = other.allMaps().find(({ set }) => set === 'logic');
    if (!map) throw new Error('no map');
    await other.edit('', (overlay) => overlay.putMap({ ...map, title: 'theirs' }));
    announce([`logic/maps/${map.id}.map.json`]);
    await vi.waitFor(() => expect(title()).toBe('theirs'));

    const answer = async (how: 'cancel' | 'skip' | 'force') => {
      const done = runUndo(false);
      await vi.waitFor(() => expect(app().undoConflict).toMatchObject({ redo: false, names: ['脑图「theirs」'] }));
      const { label } = app().undoConflict ?? {};
      app().resolveUndoConflict(how);
      await done;
      return [label, title()];
    };
    // `cancel` keeps step B, so the next round asks about B again. `skip` drops it without
    // touching the title, which is why the third round offers A. Forcing that one restores the
    // title from before A, `总览`.
    expect(await answer('cancel')).toEqual(['B', 'theirs']);
    expect(await answer('skip')).toEqual(['B', 'theirs']);
    expect(await answer('force')).toEqual(['A', '总览']);
  });

  it('counts every press, in their order, however long the disk takes', async () => {
    await app().init(platform());
    const names = ['A', 'B', 'C', 'D', 'E', 'F'];
    for (const name of names) await rename(name);
    const writeText = files.writeText.bind(files);
    const slow = vi.spyOn(files, 'writeText').mockImplementation(async (...given) => {
      await new Promise((go) => setTimeout(go, 5));
      return writeText(...given);
    });
    // Not awaited, so the presses below arrive while this rename is still being written and have
    // to line up behind it.
    void rename('G');
    const uninstall = installGlobalKeys();
    const press = (more: KeyboardEventInit = {}) =>
      window.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', code: 'KeyZ', ctrlKey: true, ...more }));
    // Three undos lead from G to D, the redo back to E, and two more undos to C. The last call
    // then gives B, which leaves no room for an undo from the nine repeats.
    for (const shiftKey of [false, false, false, true, false, false]) press({ shiftKey });
    // The key is held down, and released before all is done.
    for (let times = 0; times < 9; times++) press({ repeat: true });
    uninstall();
    await runUndo(false);
    expect(title()).toBe('B');

    // Only one write fails. The title stays B, so the undo queued behind the failed one does not
    // go on to A either.
    slow.mockRejectedValueOnce(new Error('disk full'));
    await Promise.all([runUndo(false), runUndo(false)]);
    expect([title(), app().toast?.text]).toEqual(['B', 'disk full']);
  });

  it('changes nothing behind a dialog', async () => {
    await app().init(platform());
    await rename('A');
    const uninstall = installGlobalKeys();
    // Plays an open dialog. Until `close` is called, neither the key nor a direct call may change
    // the title.
    const close = registerLayer(
      null,
      () => true,
      () => {},
    );
    const press = () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', code: 'KeyZ', ctrlKey: true }));
    press();
    await runUndo(true);
    expect(title()).toBe('A');
    close();
    press();
    uninstall();
    await vi.waitFor(() => expect(title()).toBe('总览'));
  });

  it('has its key in a window that takes no others', async () => {
    await app().init(platform());
    await rename('A');
    const uninstall = installUndoKeys();
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', code: 'KeyZ', ctrlKey: true }));
    // The key handler goes at once, but the undo that it started runs on, so the result has to be
    // waited for.
    uninstall();
    await vi.waitFor(() => expect(title()).toBe('总览'));
  });

  it('goes to the scope that owns it, else to the latest that can act', async () => {
    await app().init(platform());
    await rename('A');
    const ran: string[] = [];
    const scope = (name: string, can: boolean, exclusive?: boolean) =>
      registerUndoScope({
        canUndo: () => can,
        canRedo: () => false,
        undo: () => {
          ran.push(name);
          return name;
        },
        redo: () => '',
        ...(exclusive !== undefined && { exclusive: () => exclusive }),
      });
    // `owner` is exclusive and goes first although `able` was registered later. Once it has ended,
    // `unable` is the latest but cannot undo, so `able` runs. With that gone too, the step falls
    // to the library itself.
    const ends = [scope('owner', true, true), scope('able', true), scope('unable', false)];
    await runUndo(false);
    ends.shift()?.();
    await runUndo(false);
    ends.shift()?.();
    await runUndo(false, true);
    expect(ran).toEqual(['owner', 'able']);
    expect(title()).toBe('总览');
    // Its collection is not open.
    expect(app().toast?.text).toBe('撤销了：A：脑图「总览」（logic）');
    for (const end of ends) end();
  });
});

it('has a field take what was typed into it before a key changes the mode', async () => {
  await app().init(platform());
  const stopFollowing = followTyping();
  const field = document.body.appendChild(document.createElement('input'));
  const modes: string[] = [];
  // Records the mode at the moment the field loses the focus. `reading` proves that the blur came
  // before the switch, while what was typed could still be taken in the old mode.
  field.addEventListener('blur', () => modes.push(app().mode));
  field.focus();
  field.dispatchEvent(new Event('input', { bubbles: true }));
  switchMode('zarize');
  expect([modes, useIsTyping.getState()]).toEqual([['reading'], false]);
  stopFollowing();
  field.remove();
});
