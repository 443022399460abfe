/*
 * Tries out the side pane next to a conversation: its tabs, files, web previews, background tasks
 * and maps. The application works on real files in a sandbox, while the model's part is scripted.
 * Where the model takes part, its replies are queued first, a message in the chat then uses them
 * up, and the test watches the pane follow. Gates and promises that never resolve hold a reply
 * back, so that something can be checked while the agent is still at work.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { expect, it } from 'vitest';
import { screenOf } from '../coding/steps.ts';
import { gate } from '../harness/fake-model.ts';
import { startKnocking, startSite } from '../harness/site.ts';
import { book } from '../pdf/documents.ts';
import { call, playParts } from '../subagents/parts.ts';
import { answered, composer, say } from '../zarize/steps.ts';
import { mainChat, newTab, row, showChat, shown, startInGarden, tab } from './steps.ts';

const soon = { timeout: 15_000 };
const write = (path: string, content: string) => call('write_file', { path, content });

it('keeps each conversation’s tabs, alive while another shows and in order after a restart', async () => {
  const run = await startInGarden();
  const { app, page, model } = run;
  await newTab(page, 'Files');
  await row(shown(page), 'plan.txt').click();
  await newTab(page, 'Side chat');
  model.reply('On the side.');
  await say(shown(page), 'Aside');
  await answered(shown(page), 'On the side.');
  await newTab(page, 'Quick note');
  await shown(page).locator('.cm-content').pressSequentially('typed');
  // The note was opened last, and dropping it on the first tab puts it in front. This order
  // differs from the order of opening, so the restart below can show that the arrangement itself
  // is kept.
  await tab(page, 'Quick note').dragTo(tab(page, 'Files'));
  // A handle stays with this very element, whereas a locator would also find a rebuilt editor. If
  // it is still visible after the other conversation was shown, the tab has been kept alive.
  const editor = await shown(page).locator('.cm-editor').elementHandle();
  const labels = await page.getByRole('tab').allInnerTexts();
  expect(labels).toEqual(['Quick note', 'Files', 'plan.txt', expect.any(String)]);

  await showChat(page, 'Shed');
  // This conversation has no tabs yet, so the pane disappears instead of showing those of the
  // other one.
  await page.locator('.side-pane').waitFor({ state: 'hidden' });
  await newTab(page, 'Side chat');
  await showChat(page, 'Garden');
  await shown(page).getByText('typed').waitFor();
  expect(await editor!.isVisible()).toBe(true);

  // A window that is too narrow for both shows the conversation.
  await page.setViewportSize({ width: 700, height: 860 });
  await page.locator('.side-pane').waitFor({ state: 'hidden' });
  await page.setViewportSize({ width: 1400, height: 860 });
  await shown(page).getByText('typed').waitFor();

  await app.quit();
  const again = (await app.restart()).page;
  // The new window needs the wide size again, as the pane stays hidden in one that is too narrow.
  await again.setViewportSize({ width: 1400, height: 860 });
  await shown(again).getByText('typed').waitFor();
  await expect.poll(() => again.getByRole('tab').allInnerTexts(), soon).toEqual(labels);
  await tab(again, 'plan.txt').click();
  await shown(again).getByText('roses').waitFor();
  await again.getByRole('tab').last().click();
  await shown(again).getByText('On the side.').waitFor();
  // A side chat in which nothing was said has no file to come back from.
  await showChat(again, 'Shed');
  await expect.poll(() => again.getByRole('tab').allInnerTexts(), soon).toEqual(['New tab']);
});

it('keeps what is typed while its place is still loading', async () => {
  const { page } = await startInGarden();
  await newTab(page, 'Quick note');
  // Typed without waiting for the editor, unlike elsewhere: the keys must not be lost while it
  // loads, and must land below the title.
  await page.keyboard.type('Tulips');
  await expect.poll(() => shown(page).locator('.cm-content').innerText(), soon).toBe('Quick note\nTulips');
  if (process.platform !== 'win32') {
    await newTab(page, 'Terminal');
    // The shell drops the empty quotes when it runs the line, so the joined word can come only
    // from the output and not from the echo of the keys.
    await page.keyboard.type('echo early""words\n');
    await screenOf(page).getByText('earlywords').waitFor();
  }
  const zarize = page.getByRole('button', { name: 'Zarize' });
  await page.getByRole('button', { name: 'Reading' }).click();
  // After the reload the chat has to be loaded afresh, which makes the typing right after the
  // shortcut arrive early.
  await page.reload();
  await zarize.waitFor();
  await page.keyboard.press('Alt+2');
  await page.keyboard.type('Roses');
  await expect.poll(() => composer(mainChat(page)).inputValue(), soon).toBe('Roses');
  await page.reload();
  await zarize.waitFor();
  // No click comes before this. Both the unsent text and the focus have to be back after the
  // reload, with the new words going to the end.
  await page.keyboard.type(' and tulips');
  await expect.poll(() => composer(mainChat(page)).inputValue(), soon).toBe('Roses and tulips');
});

it('follows the agent’s writes in the tree, the open file and the diffs', async () => {
  const run = await startInGarden({ 'src/beds/a.txt': 'one\n', '.git/HEAD': 'ref: refs/heads/main\n' });
  const { page, model, project } = run;
  const tree = page.locator('.project-tree');
  await newTab(page, 'Files');
  await row(tree, 'src').click();
  await row(tree, 'beds').waitFor();
  // Opening the outer folder shows the inner one, but not yet what is in it.
  expect(await row(tree, 'a.txt').count()).toBe(0);
  await row(tree, 'beds').click();

  // Holds back the end of the first turn, so that the new file has to appear in the tree while the
  // agent is still working, not once it has answered.
  const finish = gate();
  model.reply(write('src/beds/b.txt', 'two\n'), { after: finish, text: 'First.' });
  await say(mainChat(page), 'Write');
  await row(tree, 'b.txt').click();
  finish.open();
  await answered(mainChat(page), 'First.');
  model.reply(write('src/beds/b.txt', 'three\n'), 'Second.');
  await say(mainChat(page), 'Again');
  // The open file has to change by itself; nothing is clicked between the message and this wait.
  await shown(page).getByText('three').waitFor();
  await answered(mainChat(page), 'Second.');

  const added = () => shown(page).locator('.diff-row.added .diff-text').allInnerTexts();
  await page.locator('.turn-files').first().click();
  // The first turn's diff keeps what that turn wrote, though the file says something else by now.
  // The changes of the project below compare with the state before both turns and so show just the
  // last text.
  await expect.poll(added, soon).toEqual(['two']);
  await page.keyboard.press('Control+Shift+O');
  await row(page.getByRole('region', { name: 'Changes' }), 'src/beds/b.txt').click();
  await expect.poll(added, soon).toEqual(['three']);

  // Deleted behind the application's back, without the agent, so the open file and the tree must
  // notice it from the disk.
  rmSync(`${project}/src/beds/b.txt`);
  await shown(page).getByRole('button', { name: 'Content' }).click();
  await shown(page)
    .getByText(/file is (gone|no longer)/i)
    .waitFor();
  await tab(page, 'Files').click();
  // Waiting for the neighbour first makes sure that the tree is drawn, so that a count of zero
  // means the file is gone.
  await row(tree, 'a.txt').waitFor();
  await expect.poll(() => row(shown(page), 'b.txt').count(), soon).toBe(0);

  if (process.platform !== 'linux') return;
  await row(tree, 'a.txt').dblclick();
  const opened = run.app.sandbox.path('home/opened');
  // Gives false until the file exists, and then the path that the double click passed on.
  await expect.poll(() => existsSync(opened) && readFileSync(opened, 'utf8'), soon).toBe(`${project}/src/beds/a.txt\n`);
});

/**
 * Tries one thing after another and lists the names of those that worked; whatever throws is left
 * out. Fetch doesn't reject on an error status, so the attempt at the folder above throws by
 * itself when the answer isn't ok. The expected "reached: own" therefore means that every other
 * attempt failed.
 */
const PROBE = `<link rel="stylesheet" href="look.css"><h1>Beds</h1><pre></pre><script type="module">
const tries = {
  kq: () => window.kq.fs, parent: () => parent.kq.fs, document: () => top.document.title, storage: () => localStorage.length,
  own: async () => (await (await fetch('look.css')).text()).length,
  above: async () => { const answer = await fetch('../plan.txt'); if (!answer.ok) throw 0; },
  application: async () => (await fetch(location.ancestorOrigins[0] + '/')).text(),
  top: () => { top.location = 'about:blank'; },
};
const reached = [];
for (const [name, reach] of Object.entries(tries)) try { await reach(); reached.push(name); } catch {}
document.querySelector('pre').textContent = 'reached: ' + reached;
</script>`;

it('previews a web page that reaches only its own folder, and reloads it with its styles', async () => {
  const site = await startSite({ '/picture': '' });
  const picture = `<img src="${site.url('/picture', '127.0.0.1')}">`;
  const knocking = await startKnocking();
  const run = await startInGarden({
    'site/index.html': PROBE + picture + knocking.page,
    'site/look.css': 'h1 { color: rgb(1, 2, 3) }',
  });
  const { page, model } = run;
  await newTab(page, 'Files');
  await row(shown(page), 'site').click();
  await row(shown(page), 'index.html').click();
  const frame = page.frameLocator('.file-frame');
  expect(await frame.locator('pre', { hasText: 'reached' }).innerText()).toBe('reached: own');

  // Changes the loaded page by hand. A reload would lose the added word, so it tells a frame that
  // was kept from one that was loaded again.
  await frame.locator('h1').evaluate((heading) => heading.append(' touched'));
  await tab(page, 'Files').click();
  await tab(page, 'index.html').click();
  await frame.getByText('Beds touched').waitFor();

  const look = 'site/look.css';
  model.reply(call('read_file', { path: look }), write(look, 'h1 { display: none }'), 'Hidden.');
  await say(mainChat(page), 'Hide it');
  // Here the word has to vanish: the agent changes the stylesheet, not the page, and the frame
  // must reload all the same.
  await frame.getByText('touched').waitFor({ state: 'detached' });
  await frame.getByText('reached: own').waitFor();
  expect(await frame.locator('h1').isVisible()).toBe(false);

  // Waits until the page has made its attempts; before that, finding no requests would prove
  // nothing.
  await frame.getByText('Tried').waitFor();
  expect([site.requests, knocking.knocked()]).toEqual([[], 0]);
  await page.getByRole('button', { name: 'Load from the network' }).click();
  await expect.poll(() => site.requests, soon).toEqual(['127.0.0.1/picture']);
  model.reply(call('read_file', { path: look }), write(look, 'h1 { color: red }'), 'Back.');
  await say(mainChat(page), 'Show it again');
  // The reload after the agent's write asks for permission again. The count stays at one, so the
  // permission given earlier covered just that one load.
  await page.getByRole('button', { name: 'Load from the network' }).waitFor();
  await frame.getByText('Beds').waitFor();
  expect(site.requests).toHaveLength(1);
});

// Opens files that are large or broken in different ways and checks for each that its sign
// appears, that few elements are drawn and that the page has worked little. The log comes to 72 MB
// in four million lines, and the JSON file has six million characters in a single line.
it('stays responsive with huge, binary and damaged files', async () => {
  const run = await startInGarden({
    'huge.log': 'a line of the log\n'.repeat(4_000_000),
    'one-line.json': `["${'玫瑰'.repeat(3_000_000)}"]`,
    'data.bin': new Uint8Array(30_000_000),
    'book.pdf': await book(400),
    'torn.pdf': '%PDF-1.7',
    'torn.png': 'no picture',
  });
  const { page } = run;
  await newTab(page, 'Files');
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  /** Seconds that the page itself has worked; other programs on a busy machine don't add to them. */
  const worked = async () =>
    (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value;
  // What has to be seen for each file: part of the content where it can be shown, otherwise a
  // notice, with a button for the damaged ones.
  const signs = {
    'huge.log': '.file-cut',
    'one-line.json': '.cm-line:has-text("玫瑰玫瑰")',
    'data.bin': '.pane-notice:has-text("30 MB")',
    'book.pdf': '.file-pages img',
    'torn.pdf': '.pane-notice .btn',
    'torn.png': '.pane-notice .btn',
  };
  for (const [name, sign] of Object.entries(signs)) {
    const before = await worked();
    await tab(page, 'Files').click();
    await row(shown(page), name).click();
    await shown(page).locator(sign).first().waitFor();
    // Far below the lines of the log and the 400 pages of the book, so neither may be put into the
    // page as a whole.
    expect(await shown(page).locator('.cm-line, img').count(), name).toBeLessThan(200);
    // The work is measured from before the click, so opening the file counts in full. The name as
    // message tells which file was too slow.
    expect((await worked()) - before, name).toBeLessThan(2);
  }
});

it('lists what runs in the background, shows its progress and stops it', async () => {
  const run = await startInGarden();
  const { page, model } = run;
  // A promise that never resolves keeps the agents running until they are stopped.
  const never = { after: new Promise(() => {}) };
  // The first agent never answers, so the script stays in its first phase and the second one
  // remains announced but not begun.
  const script = "phase('Dig'); await agent('dig'); phase('Plant'); await agent('plant');";
  const tools = [
    { name: 'bash', args: { command: 'for n in $(seq 300); do echo tick $n; sleep 1; done', run_in_background: true } },
    { name: 'task', args: { title: 'Dawdle', prompt: 'dawdle', background: true } },
    { name: 'workflow', args: { title: 'Beds', script } },
    { name: 'schedule_wakeup', args: { delay_seconds: 600, prompt: 'Look again', reason: 'Look again' } },
  ];
  // Gives each agent its own replies, matched to its prompt, as several of them ask the model at
  // the same time.
  playParts(model, {
    main: [{ tools }, 'Started.', 'Noted.', 'Noted.'],
    dig: [never],
    dawdle: [call('read_file', { path: 'plan.txt' }), never],
  });
  await page.getByRole('button', { name: 'Ruzov Azir' }).click();
  await say(mainChat(page), 'Go');
  await answered(mainChat(page), 'Started.');

  const card = (kind: string) => page.locator(`.task-card[data-kind="${kind}"]`);
  await page.locator('.subagent', { hasText: 'Dawdle' }).getByRole('button', { name: 'Show steps' }).click();
  await card('subagent').getByText('plan.txt').waitFor();
  await card('workflow').getByText('Up next: Plant').waitFor();
  expect(await card('workflow').getByRole('button', { name: /Plant/ }).isDisabled()).toBe(true);
  await card('command').locator('.task-head').click();
  // The command prints for 300 seconds, so this line can be seen only if the output is shown while
  // it still runs.
  await card('command').locator('pre', { hasText: 'tick 3' }).waitFor();

  for (const kind of ['command', 'subagent', 'workflow']) {
    await card(kind).getByRole('button', { name: 'Stop', exact: true }).click();
    await card(kind).locator('.task-facts', { hasText: 'Stopped' }).waitFor();
  }
  // The timer is set to ten minutes and can't ring during the test. Once stopped, it leaves no
  // card that says so; its bar goes away.
  await card('timer').getByRole('button', { name: 'Stop', exact: true }).click();
  await page.locator('.timer-bar').waitFor({ state: 'detached' });
});

it('edits a map that the agent made', async () => {
  const run = await startInGarden({ 'night.md': 'They hunt by ear.' });
  const { page, model } = run;
  model.reply(
    call('app_create_set', { name: 'Birds' }),
    call('app_import_source', { set: 'Birds', paths: ['night.md'] }),
    call('app_add_cards', { set: 'Birds', cards: [{ title: 'Owl', quote: 'hunt by ear', source: 'night.md' }] }),
    'Made.',
  );
  await say(mainChat(page), 'Make a map');
  await answered(mainChat(page), 'Made.');
  await newTab(page, 'Mind map');
  await row(shown(page), 'Birds').click();
  await tab(page, 'Birds').waitFor();
  // The card made by the agent is renamed by hand, to see later whether the agent learns of it.
  await shown(page).getByText('Owl').click();
  await page.keyboard.press('F2');
  await page.locator('.title-edit').fill('Barn owl');
  await page.keyboard.press('Enter');
  await shown(page).getByText('Barn owl').waitFor();

  model.reply(
    call('app_find_cards', { set: 'Birds', query: 'owl' }),
    call('app_add_cards', { set: 'Birds', cards: [{ title: 'Wren' }] }),
    'Added.',
  );
  await say(mainChat(page), 'One more');
  await shown(page).getByText('Wren').waitFor();
  await answered(mainChat(page), 'Added.');
  // The last request carries the result of the search, so the model gets the name that was typed
  // and not the one it had given itself.
  expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('Barn owl');
  // Leads from the pane to the full view of the set: the chat's composer goes away and the source
  // with the quoted words appears.
  await shown(page).locator('.go').click();
  await composer(page).waitFor({ state: 'detached' });
  await page.locator('.doc-section').getByText('hunt by ear').first().waitFor();
});

it('shows a map beside the chat when the agent opens one', async () => {
  const garden = await startInGarden();
  const { page, model } = garden;
  const tools = [
    { name: 'app_create_set', args: { name: 'Roses' } },
    { name: 'app_add_cards', args: { set: 'Roses', cards: [{ title: 'Damask' }] } },
    { name: 'app_open', args: { set: 'Roses', map: 'Overview' } },
  ];
  model.reply({ tools }, 'Have a look.');
  await say(page, 'Map the roses');
  await answered(page, 'Have a look.');
  // The test opens no tab itself, so the map can have come into the pane only through the agent's
  // call.
  await shown(page).locator('.map-node', { hasText: 'Damask' }).waitFor();
});
