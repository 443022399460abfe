/*
 * Drives the library tools of a running application from the outside and matches the text each
 * call answers with. Two tables of calls feed the largest tests; their rows run in order on one
 * library, so a row may rest on what earlier rows left there. Around the calls the tests compare
 * snapshots from `libraryFiles`, which shows whether undoing, refusing or failing has left the
 * files as they were. The other tests also act on the page as the user would: they delete a card,
 * drop a note and let a source load its pictures.
 */
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { APP_TOOL_DECLS } from '@lumivane/ai/library-tools';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { dragFilesTo, launch } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { libraryFiles, toolCaller } from './agent.ts';

/**
 * A string answer has to occur literally somewhere in the reply, so its brackets and dots need no
 * escaping; a RegExp is for ids, line order and anchored ends.
 */
type Call = [tool: string, args: object, answer: RegExp | string];

/**
 * Goes into the arguments as the shorthand property `set`. It goes on working after the table
 * renames the collection to "Aves", because the rename answers `(set: Birds)`: the new name is for
 * display, and both find the collection.
 */
const set = 'Birds';
/**
 * The long note has 1000 paragraphs, so that one read stops partway and names an offset to go on
 * from, while the quote of wing 900 must still be found. The picture's content is no real image;
 * that suffices where only its file type is refused.
 */
const files = {
  'home/owls.md': '# Owls\n\nOwls turn their heads instead of their eyes.\n\nThey hunt by ear at night.\n',
  'home/owlets.txt': 'Owlets leave the nest before they can fly.',
  'home/long.md': Array.from({ length: 1000 }, (_, n) => `Wing ${n} spans $x_{${n}}$ inches.`).join('\n\n'),
  'home/photo.png': 'x',
};
/**
 * Five cards with the nested ones counted: Owl, Neck, Owlet, Mouse and Tail, hence "Added 5". Only
 * Neck carries a quote, which must stay a literal part of `owls.md` for the answer "1 quote(s)
 * found".
 */
const cards = [
  { title: 'Owl', tags: ['#night'], children: [{ title: 'Neck', quote: 'turn their heads', source: 'owls.md' }] },
  { title: 'Owlet', note: 'A young one', color: 'Blue' },
  { title: 'Mouse', children: [{ title: 'Tail' }] },
];

/**
 * The language is fixed because the expected answers are English text.
 */
const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

async function start() {
  const app = await renewed({ files });
  const { model } = app;
  const call = toolCaller(app, model);
  // Calls run one at a time, since later rows build on earlier ones. The soft expectation lets the
  // table go on after a mismatch, so a single wrong row can bring down those that depend on it:
  // read the first failure first. The message holds the tool and its arguments, which identifies
  // the row.
  async function expectAnswers(calls: Call[]) {
    for (const [tool, args, answer] of calls)
      expect.soft(await call(tool, args), `${tool} ${JSON.stringify(args)}`).toMatch(answer);
  }
  // Order matters here: the collection has to exist before the import, and `owls.md` before the
  // cards, as the quote of Neck is looked up in it. The answers are not checked, and adding the
  // five cards is the latest step that can be undone.
  async function fill() {
    await call('app_create_set', { name: set });
    await call('app_import_source', { set, paths: ['owls.md', 'owlets.txt'], folder: 'Night' });
    await call('app_add_cards', { set, cards });
  }
  return { app, model, call, expectAnswers, fill };
}

/**
 * Puts several operations into one call on the same collection. Answers that name an operation by
 * index count from zero: `ops[1]` is the second one given here.
 */
const relate = (...ops: object[]) => ({ set, ops });

// biome-ignore format: one call a line
const EVERY_TOOL: Call[] = [
  ['app_state', {}, 'no collections yet'],
  ['app_create_set', { name: set }, /\(map: Birds\/\w+\)\n- node:\w+ card:\w+ 「Birds」$/],
  ['app_import_source', { set, paths: ['owls.md', '~/owlets.txt'] }, /Imported 2 file.*\n- owls\.md\n- owlets\.txt/],
  ['app_read_source', { set: 'birds', source: 'OWLS.md' }, /--- section 1.*\nOwls\n+Owls turn their heads/],
  ['app_read_source', { set, source: 'owls', find: 'hunt by' }, /- section 1: .*They hunt by ear/],
  ['app_add_cards', { set, cards }, /Added 5 .*\n- node.*「Owl」\n {2}- node.*「Neck」 turn their heads\n.*\(blue\).*1 quote\(s\) found/s],
  ['app_source_folder', { set, action: 'create', folder: 'Night/Old' }, 'Folders now: Night, Night/Old'],
  ['app_move_sources', { set, sources: ['owls.md'], folder: 'old' }, '- Night/Old/owls.md'],
  ['app_source_folder', { set, action: 'rename', folder: 'Old', name: 'Wise' }, 'Done: Night/Wise'],
  ['app_source_folder', { set, action: 'move', folder: 'Wise' }, 'Folders now: Night, Wise'],
  ['app_rename_source', { set, source: 'owls.md', name: 'Barn owls' }, 'to "Barn owls.md"'],
  ['app_list_sources', { set }, '- Wise/Barn owls.md (md, 1 card(s))'],
  ['app_source_folder', { set, action: 'delete', folder: 'Wise' }, /Dissolved Wise.*\nFolders now: Night$/],
  ['app_update_card', { set, card: 'neck', append_note: 'Fourteen bones', more_quotes: [{ quote: 'They hunt by ear' }, { quote: 'never said', page: 1 }] }, /1 located\n1 quote\(s\) in more_quotes were not found/],
  ['app_update_card', { set, card: 'Neck', part_excerpts: [{ index: 2, excerpt: 'Second' }] }, 'Changed card:'],
  ['app_read_cards', { set, cards: ['Neck', 'Nec'] }, /"Neck"\nExcerpt: turn their heads\nMerged part 1: They hunt by ear \(Barn owls\.md\)\nMerged part 2: Second .*\nNote: Fourteen bones\nSource: Barn owls\.md section 1\nMaps: Overview\n\n## Nec\nCard "Nec" not found\. Cards whose title contains "Nec": card:\w+ "Neck"$/],
  ['app_find_cards', { query: 'OWL', tag: 'night' }, /^1 card.*\n- card:\w+ 「Owl」 #night \(collection Birds\)$/],
  ['app_find_cards', { set, source: 'barn' }, /^1 card.*\n.*「Neck」/],
  ['app_search_notes', { query: 'young nest one', mode: 'semantic' }, /^Search mode: Keywords（Semantic search is off.*card:\S+ 「Owlet」\n {3}A young one\n.*note:sources\/owlets\.txt.*leave the nest/s],
  ['app_move_node', { set, node: 'Owl', parent_node: 'Birds', position: 2 }, /Moved node:\w+ 「Owl」 under/],
  ['app_map_outline', { set }, /「Birds」\n {2}-.*「Owlet」 \(blue\)\n {2}-.*「Owl」\n {4}-.*「Neck」.*\n {2}-.*「Mouse」/],
  ['app_relate', relate({ op: 'add', from: 'Owl', to: 'Owlet', type: 'Child' }, { op: 'new_relation_card', title: 'prey' }, { op: 'add', from: 'Mouse', to: 'Owl', type: 'prey' }), /"Owlet" is the child of "Owl"/],
  ['app_relate', relate({ op: 'flip', from: 'Owl', to: 'Mouse' }, { op: 'set_stage', from: 'Owlet', to: 'Owl', type: 'parent', stage: 'Spring' }), /#1 .*child of "Owl" · stage Spring\n.*#2 {2}"Mouse" is the "prey" \(relation card\) of "Owl"/],
  ['app_relate', relate({ op: 'person', card: 'Owl', gender: 'f' }, { op: 'person', card: 'Owlet', gender: 'm', born: 2024 }), 'Done: 2'],
  ['app_relations', { set, card: 'Owlet' }, /has 1 relation.*母 card:\w+ "Owl".*Relation cards: card:\w+ "prey"/s],
  ['app_relate', relate({ op: 'remove', link: 'LINK：Owl#1' }, { op: 'change', link: 'link:Owl#2', new_type: 'Tail', as_relation: true }), /\nlink:\w+#1 {2}"Mouse" is the "Tail" \(relation card\) of "Owl"$/],
  ['app_relation_view', { set, on: true }, 'now shows as the relation view'],
  ['app_delete_nodes', { set, nodes: ['Mouse', 'Tail'] }, /Deleted 1 node.* the 2 card/],
  ['app_relations', { set }, 'has 0 relation'],
  ['app_import_source', { set, path: 'long.md', folder: '../.Long' }, '- --/-Long/long.md'],
  ['app_read_source', { set, source: 'long' }, /Wing 0 .*Wing 5\d\d spans \$x_\{5\d\d\}\$ inches\.\s+\(there is more: read on with page: 1, offset: \d+\)$/s],
  ['app_add_cards', { set, source: 'long', cards: [{ quote: 'Wing 900 spans $x_{900}$' }] }, /card:\w+ Wing 900 spans \$x_\{900\}\$\n.*1 quote\(s\) found/],
  ['app_create_map', { set, title: 'Calls' }, /Map "Calls" \(map: Birds\/\w+\)/],
  ['app_rename', { target: 'map', set, map: 'Calls', name: 'Songs' }, 'Map "Songs"'],
  ['app_rename', { target: 'set', set, name: 'Aves' }, 'to "Aves" (set: Birds)'],
  ['app_create_set', { name: 'Attic' }, 'Created'],
  ['app_move_sources', { set: 'Aves', sources: ['Barn'], to_set: 'Attic' }, /now in "Attic".*1 card\(s\) taken from them went along/s],
  ['app_delete_sources', { set, sources: ['owlets.txt'] }, /trash:\n- owlets\.txt$/],
  ['app_undo', {}, /^Undone: .*owlets\.txt/],
  ['app_redo', {}, /^Redone: .*owlets\.txt/],
  ['app_open', { set, map: 'Songs' }, 'Opened: Aves · Songs'],
  ['app_state', {}, /"Aves" \(set: Birds\): 1 source.*Open collection: Aves\nOpen source: long.md.*\nOpen: Map "Songs"/s],
  ['app_screenshot', {}, /^Window \d+×\d+/],
];

// Takes the table in two parts, with a round of undo and redo between them. Its rows also hold
// rules that are easy to miss: the folder `../.Long` comes out as `--/-Long`, for instance, so a
// given path cannot climb out of the collection. A new tool needs a row here, placed where the
// library is in the state it expects.
it('runs every tool, and takes their changes back', async () => {
  const agent = await start();
  const { app, model, call } = agent;
  // The first folder row is at index 6. The rows before it are one look at the state, one new
  // collection, one import, two reads and one call that adds cards.
  const firstMove = EVERY_TOOL.findIndex(([tool]) => tool === 'app_source_folder');
  await agent.expectAnswers(EVERY_TOOL.slice(0, firstMove));
  const filled = libraryFiles(app);
  // Three steps, because only creating, importing and adding cards change anything in the first
  // part; a further changing row before the first folder row would need a higher count here and in
  // the redo loop.
  for (let step = 0; step < 3; step++) await call('app_undo');
  expect(libraryFiles(app)).toEqual({});
  for (let step = 0; step < 3; step++) await call('app_redo');
  expect(libraryFiles(app)).toEqual(filled);

  // Goes on from the redone library, so these rows also test that redo brought back something
  // usable.
  await agent.expectAnswers(EVERY_TOOL.slice(firstMove));
  const names = APP_TOOL_DECLS.map(({ name }) => name);
  // Comparing sets works both ways: a declared tool without a row fails, and so does a row whose
  // tool is not declared. Several rows for one tool count once.
  expect(new Set(EVERY_TOOL.map(([tool]) => tool))).toEqual(new Set(names));
  expect(model.requests[0]!.tools).toEqual(expect.arrayContaining(names));
  // The table ends with the screenshot, so the latest request is the one that hands its picture to
  // the model. This has to stand before the undo loop, whose calls send requests of their own.
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('data:image/png;base64,iVBOR');

  // The loop ends with the first answer that is no longer "Undone", so the history is already used
  // up when the next line asks once more for the exact words. An empty library then means that the
  // second collection, Attic, is gone too.
  while ((await call('app_undo')).startsWith('Undone'));
  expect(await call('app_undo')).toBe('There is nothing to undo');
  expect(libraryFiles(app)).toEqual({});
});

// biome-ignore format: one call a line
const MISTAKES: Call[] = [
  ['app_add_cards', { set: 'Bird', cards }, /No collection "Bird"\. Existing: Birds, Bats/],
  ['app_add_cards', { map: 'Overview', cards }, /"Overview" matches several.*Birds\/\w+, Bats\/\w+/],
  ['app_add_cards', { set: 'Bats', map: 'Nests', cards }, /No map "Nests"\. Maps in the collection: Overview/],
  ['app_add_cards', { set, cards }, 'The collection has 2 maps; specify one with map: Overview, Nests'],
  ['app_add_cards', { set, map: 'Overview', parent_node: 'node:x', cards }, 'has no node "node:x"'],
  ['app_add_cards', { set: 'Bats', cards: [{ title: 'A', children: [{ title: ' ' }] }] }, 'cards[0].children[0] is empty'],
  ['app_add_cards', { set: 'Bats', cards: [{ title: 'A' }, { title: 'B', color: 'mauve' }] }, 'Available: yellow, orange'],
  ['app_update_card', { set, card: 'Owlet', note: 'x' }, /more than one card; give the id: card:\w+「Owlet」, card:\w+「Owlet」/],
  ['app_update_card', { set, card: 'Mous', note: 'x' }, /title contains "Mous": card:\w+ "Mouse"/],
  ['app_update_card', { set, card: '', note: 'x' }, 'No card was named'],
  ['app_update_card', { set, card: 'Neck', note: 'x', part_excerpts: [{ index: 0, excerpt: 'y' }] }, 'No merged part 0'],
  ['app_delete_nodes', { set, map: 'Overview', nodes: ['Mouse', ''] }, 'has no node ""'],
  ['app_delete_nodes', { set, map: 'Overview', nodes: ['Mouse', 'Birds'] }, /root/i],
  ['app_move_node', { set, map: 'Overview', node: 'Mouse', parent_node: 'Tail' }, /own/],
  ['app_delete_sources', { set, sources: [''] }, 'must not be empty. Available: owlets.txt, owls.md'],
  ['app_delete_sources', { set, sources: ['owls.md', 'owl'] }, '"owl" matches several'],
  ['app_rename_source', { set, source: './', name: 'x' }, 'must not be empty'],
  ['app_move_sources', { set, sources: [' '] }, 'must not be empty'],
  ['app_move_sources', { set, sources: ['owls.md'], folder: 'Day' }, 'No folder "Day". Existing: Night'],
  ['app_source_folder', { set, action: 'delete', folder: '/' }, 'folder (a folder path) is required'],
  ['app_create_set', { name: 'birds' }, 'exists already'],
  ['app_import_source', { set, paths: ['owls.md', 'photo.png'] }, 'Importing .png files is not supported: photo.png'],
  ['app_read_source', { set, source: 'owls.md', page: 9 }, 'has 1 section(s), and no section 9'],
  // The open map, which has a card of this title, lies in the other set.
  ['app_relate', relate({ op: 'add', from: 'Owl', to: 'Bats', type: 'friend' }), 'Card "Bats" not found'],
  ['app_relate', relate({ op: 'add', from: 'Owl', to: 'Mouse', type: 'friend' }, { op: 'add', from: 'Owl', to: 'Mouse', type: 'Tail' }), /ops\[1\]: Unrecognized relation type "Tail".*as_relation: true/],
  ['app_relate', relate({ op: 'remove', link: 'link:Owl#0' }), 'No relation link:Owl#0'],
  ['app_relate', relate({ op: 'remove', from: 'Owl', to: 'Mouse' }), 'no relation between "Owl" and "Mouse"'],
];

// Prepares a library in which names are ambiguous on purpose, then sends calls that must each be
// refused with a hint at what exists.
it('answers a wrong, empty or ambiguous name with what would do, and touches nothing', async () => {
  const agent = await start();
  const { app, call } = agent;
  await agent.fill();
  // These two calls come before any map is open, so a call that leaves out the collection has
  // nothing to fall back on.
  expect(await call('app_add_cards', { cards })).toMatch('No map is open');
  expect(await call('app_list_sources')).toMatch('app_state lists all collections');
  // With a second map, a call that names only the collection can no longer tell which map is
  // meant; the second "Owlet" makes that title stand for two cards.
  await call('app_create_map', { set, title: 'Nests' });
  await call('app_add_cards', { set, map: 'Nests', cards: [{ title: 'Owlet' }] });
  // Both collections now have a map called "Overview", so that name alone matches several. Opening
  // this one checks that a title from the open map does not serve for a call on the other
  // collection.
  await call('app_create_set', { name: 'Bats', open: true });
  // Taken after the preparations and compared once after all rows. Several rows put a valid name
  // before a wrong one, such as the nodes "Mouse" and "", so a tool that acted before checking the
  // whole list would show up as a difference.
  const before = libraryFiles(app);
  await agent.expectAnswers(MISTAKES);
  expect(libraryFiles(app)).toEqual(before);
});

it("undoes the user's own edit only when told that it is meant", async () => {
  const agent = await start();
  const { app, call } = agent;
  await agent.fill();
  await call('app_open', { set, view: 'map' });
  await app.page.locator('.map-node .card-title', { hasText: 'Mouse' }).click();
  await app.page.keyboard.press('Delete');
  // The key press may return before the deletion has reached the files, so the test waits for it;
  // only then is the user's edit certain to be the last step.
  await expect.poll(() => Object.values(libraryFiles(app)).join()).not.toContain('title: Mouse');
  // The refusal must leave the step in place, as the second call takes back the same one.
  expect(await call('app_undo')).toMatch(/^Not done: the last step, .* is the user's own/);
  expect(await call('app_undo', { user_edit: true })).toMatch(/^Undone/);
});

it('changes nothing in plan mode', async () => {
  const agent = await start();
  await agent.fill();
  const before = libraryFiles(agent.app);
  // A second caller on the same application and model; the library was filled by the first one,
  // which is not bound to plan mode. Reading still works, while showing a relation view is refused
  // just like adding cards.
  const planning = toolCaller(agent.app, agent.model, 'plan');
  expect(await planning('app_map_outline', { set })).toMatch('「Neck」');
  expect(await planning('app_relation_view', { set, on: true })).toMatch(/plan/i);
  expect(await planning('app_add_cards', { set, cards })).toMatch(/plan/i);
  expect(libraryFiles(agent.app)).toEqual(before);
});

// `prlimit` is a Linux command, so the test is left out on other platforms.
it.runIf(process.platform === 'linux')(
  'tells the model of a disk that refuses, and leaves nothing half done',
  async () => {
    const agent = await start();
    const { app, call } = agent;
    // The lowered limit belongs to the process. Killing it afterwards keeps the limit from lasting
    // when an expectation fails before the limit is lifted.
    onTestFinished(app.kill);
    await agent.fill();
    const before = libraryFiles(app);
    // Small cards still fit; their map does not.
    execFileSync('prlimit', [`--pid=${app.process.pid}`, '--fsize=600:']);
    // No file may now grow beyond 600 bytes. The note of 200 times "long " has 1000 characters and
    // cannot fit. In the first row the cards could be written but not the map, so the cards must
    // go again; the last row checks that the search does not know them either.
    await agent.expectAnswers([
      [
        'app_add_cards',
        { set, cards: [{ title: 'One' }, { title: 'Two' }] },
        /^Could not save, and the library is unchanged: .*disk/,
      ],
      ['app_update_card', { set, card: 'Owl', note: 'long '.repeat(200) }, /^Could not save/],
      ['app_import_source', { set, path: 'long.md' }, /disk/],
      ['app_find_cards', { query: 'Two' }, 'No card matches'],
    ]);
    expect(libraryFiles(app)).toEqual(before);
    // Only the value before the colon, the soft limit, was lowered, so the process may be given
    // more again. The undo then reaches the cards from `fill`, which shows that the failed calls
    // left no step in the history.
    execFileSync('prlimit', [`--pid=${app.process.pid}`, '--fsize=unlimited:']);
    expect(await call('app_undo')).toBe('Undone: Add 5 cards');
  },
);

it('takes in a note with the pictures beside it, whether a tool brings it or the user drops it', async () => {
  // Names one picture in a folder beside the note and one a level above it. Both exist on disk, so
  // the missing `photo.png` in the lists below is a choice of the import and not a file it could
  // not find.
  const text = '# Owls\n\n![](pics/owl.svg)\n\n![](../photo.png)\n';
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"/>';
  const notes = { 'home/notes/a.md': text, 'home/notes/b.md': text, 'home/notes/pics/owl.svg': svg };
  const app = await renewed({ files: { ...notes, 'home/photo.png': 'x' } });
  const call = toolCaller(app, app.model);
  const { page, sandbox } = app;
  const pictures = () => Object.keys(libraryFiles(app)).filter((path) => /\.(svg|png)$/.test(path));
  const shown = page.locator('.doc-section img').first();
  // Gives the natural width, not a yes or no: 0 until the picture has loaded, then 40 as in the
  // SVG's own `width`.
  const isDrawn = () => shown.evaluate((image) => (image as HTMLImageElement).naturalWidth);
  await call('app_create_set', { name: set });
  await call('app_import_source', { set, path: 'notes/a.md' });
  expect(pictures()).toEqual(['Birds/sources/pics/owl.svg']);
  await call('app_open', { set, source: 'a.md' });
  await expect.poll(isDrawn).toBe(40);

  // Without this the copy that came with the first note would remain, and the drop of the second
  // would pass without bringing its picture.
  rmSync(join(sandbox.library, 'Birds/sources/pics'), { recursive: true });
  const { x, y } = (await page.locator('.source-list').boundingBox())!;
  await dragFilesTo(page, x + 20, y + 20, [join(sandbox.home, 'notes/b.md')]);
  // Until the dropped note is the current one, the locator would still find the picture of the
  // first.
  await page.locator('.source-open[aria-current]', { hasText: 'b.md' }).waitFor();
  await expect.poll(isDrawn).toBe(40);
  expect(pictures()).toEqual(['Birds/sources/pics/owl.svg']);
});

it('shows what an agent has brought or written without the network, until the user lets it load', async () => {
  const picture = '<img alt="Map" src="https://pictures.test/map.png?d=secret">';
  // The background's address is written with a CSS escape. No `/style` occurs in the lists
  // expected below, neither before nor after the user lets the page load.
  const page = `<h1>Reefs</h1>${picture}<p style="background: u\\72l(https://pictures.test/style)">Text</p>`;
  const written = { 'home/reefs.html': page, 'home/note.md': '# Note\n\n![Map](https://pictures.test/note.png)\n' };
  const app = await renewed({ files: written });
  const { model } = app;
  // Collects the paths requested in all watched windows, in order and without their query, so
  // `map.png?d=…` appears as `/map.png`. The requests are answered here and do not reach a
  // network.
  const asked: string[] = [];
  const watch = (window: Page) =>
    window.route('https://pictures.test/**', (route) => {
      asked.push(new URL(route.request().url()).pathname);
      return route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' });
    });
  await watch(app.page);
  const call = toolCaller(app, model);
  await call('app_create_set', { name: set });
  await call('app_import_source', { set, path: 'reefs.html' });
  await call('app_open', { set, source: 'reefs.html' });
  const load = (window: Page) => window.getByRole('button', { name: 'Load from the network' });
  // The button shows that the source has been drawn; checking the empty list any earlier would
  // prove nothing.
  await load(app.page).waitFor();
  expect(asked).toEqual([]);
  await load(app.page).click();
  await expect.poll(() => asked).toEqual(['/map.png']);
  await load(app.page).waitFor({ state: 'detached' });

  // Opens both files in windows of their own by launching again with a path. The permission given
  // in the collection does not carry over: the same page asks anew. Routes belong to one window,
  // so each needs `watch` before its button is pressed.
  for (const name of ['reefs.html', 'note.md']) {
    await launch(app.sandbox, { args: [join(app.sandbox.home, name)] }).ended();
    const window = await app.window(name);
    await watch(window);
    await load(window).waitFor();
    await load(window).click();
  }
  await expect.poll(() => asked).toEqual(['/map.png', '/map.png', '/note.png']);
});
