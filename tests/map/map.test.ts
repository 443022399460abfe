/*
 * Tests the mind map in a browser page, mostly by real keys, mouse and clipboard. The page offers
 * `window.maps`, through which a test opens a map, slows or fills the disk and reads the result as
 * one line of text. All tests share a single page, so each opens its own map, and whatever it
 * changes in the window size, disk, motion or styles has to be put back for the next.
 */
import type { Page } from 'playwright-core';
import { beforeAll, expect, it, onTestFinished } from 'vitest';
import { openPage } from '../harness/index.ts';
import type { Leaf } from './page/library.ts';

let page: Page;
beforeAll(async () => {
  page = await openPage('map', {
    offers: 'maps',
    viewport: { width: 1480, height: 900 },
    // Cards are where they belong at once, so that a test can take them there.
    reducedMotion: 'reduce',
    permissions: ['clipboard-read', 'clipboard-write'],
  });
});

/**
 * The map as text: children stand in brackets after their parent, a hyphen before the bracket
 * marks a folded card, and ` | ` sets off a card outside the tree. `甲-(乙)` is a folded 甲 with the
 * child 乙.
 */
const tree = () => page.evaluate(() => window.maps.tree());
/**
 * Merges into the present state, so `{ full: true }` leaves an earlier delay in force. Both have
 * to be reset by the test that sets them.
 */
const disk = (state: { delay?: number; full?: boolean }) =>
  page.evaluate((now) => void Object.assign(window.maps.disk, now), state);
const becomes = (text: string) => expect.poll(tree, { timeout: 5000 }).toBe(text);

/**
 * Finds a card by how its text begins. Playwright refuses to click when several match, so a test
 * has to use a title before it copies that card.
 */
const card = (title: string) => page.locator('.map-node').filter({ hasText: new RegExp(`^${title}`) });
const boxOf = async (title: string) => (await card(title).boundingBox())!;

/**
 * Starts with a small move of 10 pixels and then travels in four steps, so the map receives a
 * series of moves between press and release instead of one jump.
 */
async function drag(title: string, to: { x: number; y: number }): Promise<void> {
  const { mouse } = page;
  const from = await boxOf(title);
  await mouse.move(from.x + 30, from.y + from.height / 2);
  await mouse.down();
  await mouse.move(from.x + 40, from.y + from.height / 2);
  await mouse.move(to.x, to.y, { steps: 4 });
  await mouse.up();
}

it('grows by keys alone, and is arranged by dragging', async () => {
  // Playwright's keyboard has no way to compose text with an input method, so that part goes
  // through the DevTools protocol.
  const devtools = await page.context().newCDPSession(page);
  await page.evaluate(() => window.maps.open([]));
  await page.getByText('从这里开始').waitFor();
  await card('纸与墨').click();
  // Tab adds a child and Enter a sibling of the selected card: 甲 below the root, 乙 and 丙 beside
  // it, then 丁 below 丙.
  for (const [key, title] of [
    ['Tab', '甲'],
    ['Enter', '乙'],
    ['Enter', '丙'],
    ['Tab', '丁'],
  ] as const) {
    await page.keyboard.press(key);
    await page.locator('.title-edit:focus').waitFor();
    // While text is being composed, Enter belongs to the input method and must not close the
    // title. The composed `x` is then replaced by the real title, and only the ordinary Enter
    // after that ends the editing.
    await devtools.send('Input.imeSetComposition', { text: 'x', selectionStart: 1, selectionEnd: 1 });
    await devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
    await devtools.send('Input.insertText', { text: title });
    await page.keyboard.press('Enter');
    await page.locator('.title-edit').waitFor({ state: 'detached' });
  }
  await becomes('纸与墨(甲 乙 丙(丁))');

  // A point well inside the card, where a drop puts the dragged card below it; 12 pixels above its
  // top edge, as used for 丙, the drop puts it in front as a sibling.
  const onto = async (title: string) => {
    const { x, y, height } = await boxOf(title);
    return { x: x + 60, y: y + height / 2 };
  };
  await drag('乙', await onto('甲'));
  await becomes('纸与墨(甲(乙) 丙(丁))');
  const first = await boxOf('甲');
  await drag('丙', { x: first.x + 30, y: first.y - 12 });
  await becomes('纸与墨(丙(丁) 甲(乙))');
  // Dropped on the parent it already has, 乙 leaves the tree, and a single undo brings it back.
  await drag('乙', await onto('甲'));
  await becomes('纸与墨(丙(丁) 甲)');
  await page.keyboard.press('Control+z');
  await becomes('纸与墨(丙(丁) 甲(乙))');

  await page.getByRole('button', { name: '层级' }).click();
  await page.getByText('展开到第 1 层').click();
  await becomes('纸与墨(丙-(丁) 甲-(乙))');
  // Folding to a level is a step in the history as well: one undo opens both branches again.
  await page.keyboard.press('Control+z');
  await becomes('纸与墨(丙(丁) 甲(乙))');
});

// Types four cards while each save takes 700 ms, and lets the disk fill up in the middle, so keys
// arrive during pending and failed writes alike.
it.each(['map', 'note'] as const)('loses no key of what is typed card after card in the view %s', async (view) => {
  await page.evaluate(() => window.maps.open([{ title: '甲' }]));
  await page.evaluate((view) => window.maps.app.getState().patch({ view }), view);
  await disk({ delay: 700 });
  // In the map one Enter closes the title and a second adds the next card; in the note view a
  // single Enter does both.
  const next = view === 'map' ? ['Enter', 'Enter'] : ['Enter'];
  const keys = async (...pressed: string[]) => {
    for (const key of pressed) await page.keyboard.press(key);
  };
  await (view === 'map' ? card('甲') : page.getByRole('button', { name: '甲' })).click();
  await keys('Enter');
  await page.keyboard.type('first words');
  await keys(...next);
  await page.keyboard.type('second words');
  await disk({ full: true });
  await keys(...next);
  await page.keyboard.type('third words');
  await keys(...next);
  await page.keyboard.type('fourth words');
  await keys('Enter');
  const typed = '纸与墨(甲 first words second words third words fourth words)';
  // The last Enter can leave a card with an empty title, which shows as a blank before the closing
  // bracket. Removing it lets one expected text serve both views.
  expect((await tree()).replace(' )', ')')).toBe(typed);
  await page.locator('.unsaved-notice').getByText('重试').waitFor();
  await disk({ delay: 0, full: false });
  await page.getByText('重试').click();
  await page.locator('.unsaved-notice').waitFor({ state: 'detached' });
  // `tree` was compared while the disk still refused; this one is compared after the retry, so
  // nothing typed in between may be missing from what was stored.
  expect((await page.evaluate(() => window.maps.written())).replace(' )', ')')).toBe(typed);
});

it('takes cells of a spreadsheet as their text, and a copied picture as a picture', async () => {
  const copy = (isPicture: boolean) =>
    page.evaluate(async (isPicture) => {
      const canvas = new OffscreenCanvas(4, 4);
      canvas.getContext('2d')!.fillRect(0, 0, 4, 4);
      const html = isPicture ? '<img src="a.png">' : '<table><tr><td>Rose<td>3</table>';
      await navigator.clipboard.write([
        new ClipboardItem({
          'image/png': await canvas.convertToBlob(),
          'text/html': html,
          'text/plain': isPicture ? 'https://garden.test/a.png' : 'Rose\t3',
        }),
      ]);
    }, isPicture);
  await page.evaluate(() => window.maps.open([{ title: '甲' }]));
  await card('甲').click();
  await copy(false);
  await page.keyboard.press('Control+v');
  await becomes('纸与墨(甲(Rose\t3))');
  // Pasting from the menu of an empty spot makes a card of its own there, instead of a child of
  // the selected card.
  await page.locator('.map-stage').click({ button: 'right', position: { x: 1200, y: 700 } });
  await page.getByRole('menuitem', { name: '在这里粘贴' }).click();
  await becomes('纸与墨(甲(Rose\t3)) | Rose\t3');
  await copy(true);
  await card('甲').click();
  await page.keyboard.press('Control+v');
  await page.locator('.map-node img').waitFor();
});

it('takes copied cards as cards and any other text as a new one', async () => {
  await page.evaluate(() => window.maps.open([{ title: '甲', below: [{ title: '乙' }] }, { title: '丙' }]));
  await card('甲').click();
  await page.keyboard.press('Control+c');
  await card('丙').click();
  await page.keyboard.press('Control+v');
  await becomes('纸与墨(甲(乙) 丙(甲(乙)))');
  // Replaces the copied cards with text that merely looks like an outline. It has to arrive as one
  // card with its hyphens and line break kept, and the cards copied before must not come back.
  await page.evaluate(() => navigator.clipboard.writeText('- 甲\n  - 乙!'));
  await card('丙').click();
  await page.keyboard.press('Control+v');
  await becomes('纸与墨(甲(乙) 丙(甲(乙) - 甲\n  - 乙!))');
});

it('edits a note in its place from the first key on, and hears none of the map’s keys meanwhile', async () => {
  await page.evaluate(() => window.maps.open([{ title: '甲', note: '旧', below: [{ title: '乙' }] }]));
  await page.waitForLoadState('networkidle');
  await card('甲').getByText('旧').dblclick();
  // No waiting for the editor here: the keys follow the double click directly, and none may be
  // lost or reach the map, where Backspace would act on the card.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Backspace');
  await page.keyboard.type('新的 note -0 ');
  await page.keyboard.press('Escape');
  await page.locator('.body-edit').waitFor({ state: 'detached' });
  await card('甲').getByText('新的 note -0').waitFor();
  // Tab shows that the map listens again: it adds a child beside 乙. Escape then leaves the new
  // card with its default title.
  await page.keyboard.press('Tab');
  await page.locator('.title-edit:focus').waitFor();
  await page.keyboard.press('Escape');
  await becomes('纸与墨(甲(乙 新节点))');
});

it('goes on showing a note that the full disk did not take', async () => {
  await page.evaluate(() => window.maps.open([{ title: '甲', note: '旧' }]));
  await disk({ full: true });
  await card('甲').getByText('旧').dblclick();
  await page.keyboard.type('words');
  await page.keyboard.press('Escape');
  await page.locator('.body-edit').waitFor({ state: 'detached' });
  // The text was typed at the end of the old note and stays visible although it could not be
  // saved; after the retry it must still be there.
  await card('甲').getByText('旧words').waitFor();
  await disk({ full: false });
  await page.getByText('重试').click();
  await page.locator('.unsaved-notice').waitFor({ state: 'detached' });
  await card('甲').getByText('旧words').waitFor();
});

it('hears its keys again when the card that is written in goes from the map', async () => {
  await page.evaluate(() => window.maps.open([{ title: '甲', note: '旧' }, { title: '乙' }]));
  await card('甲').getByText('旧').dblclick();
  await page.locator('.body-edit .cm-content:focus').waitFor();
  // Takes the first card out of the map through the vault while its note has the focus, so the
  // editor vanishes without being closed. The map must not go on believing that somebody is
  // writing.
  await page.evaluate(() => {
    const { vault } = window.maps.app.getState();
    const { root, ...map } = vault!.allMaps()[0]!;
    return vault!.edit('', (overlay) =>
      overlay.putMap({ ...map, root: { ...root, children: root.children.slice(1) } }),
    );
  });
  await card('乙').click();
  await page.keyboard.press('F2');
  await page.locator('.title-edit:focus').waitFor();
  await page.keyboard.press('Escape');
});

it('comes back to where it was, and unfolds to what is asked for', async () => {
  const below = [{ title: '深', below: [{ title: '最深' }] }];
  await page.evaluate((cards) => window.maps.open(cards), [{ title: '甲', collapsed: true as const, below }]);
  // Moves the view away from where a map opens, so that equal boxes later mean a remembered place
  // and not just the same start.
  await page.mouse.move(700, 600);
  await page.mouse.wheel(120, -80);
  const before = await boxOf('甲');
  await page.evaluate(() => window.maps.app.getState().patch({ view: 'note' }));
  await card('甲').waitFor({ state: 'detached' });
  await page.evaluate(() => window.maps.app.getState().patch({ view: 'map' }));
  await expect.poll(() => boxOf('甲')).toEqual(before);

  // Asks for the card two levels below the folded one: from the root to 甲, to 深, to 最深. Revealing
  // it has to unfold 甲 on the way.
  await page.evaluate(() => {
    const { vault, map, patch } = window.maps.app.getState();
    const [deep] = vault!.map(map!)!.root.children[0]!.children[0]!.children;
    patch({ reveal: { node: deep!.node, nonce: 1 } });
  });
  await card('最深').waitFor();
  await becomes('纸与墨(甲(深(最深)))');
});

it('leaves the application its shortcuts while a title is written', async () => {
  await page.evaluate(() => window.maps.open([{ title: '甲' }]));
  await card('甲').click();
  await page.keyboard.press('F2');
  await page.locator('.title-edit:focus').waitFor();
  await page.keyboard.type('ab');
  const isOpen = () => page.evaluate(() => window.maps.app.getState().settingsOpen);
  // The settings open and close while the title stays in editing; Enter afterwards must still take
  // `ab`.
  await page.keyboard.press('Control+Comma');
  expect(await isOpen()).toBe(true);
  await page.keyboard.press('Control+Comma');
  await page.keyboard.press('Enter');
  await becomes('纸与墨(ab)');
});

it('keeps its cards in sight in a window that becomes smaller, also once it was moved', async () => {
  const rightEnd = async () => {
    const { x, width } = await boxOf('纸与墨');
    return x + width;
  };
  await page.evaluate(() => window.maps.open([]));
  const first = await boxOf('纸与墨');
  // The root card has to stay inside the right edge and above the hint at the bottom. Back at full
  // width it must return to exactly its first place, so shrinking may not count as a move by the
  // user.
  for (const width of [700, 350]) {
    await page.setViewportSize({ width, height: 600 });
    await expect.poll(rightEnd).toBeLessThan(width);
    const hint = (await page.locator('.map-hint').boundingBox())!;
    const { y, height } = await boxOf('纸与墨');
    expect(y + height).toBeLessThan(hint.y);
  }
  await page.setViewportSize({ width: 1480, height: 900 });
  await expect.poll(() => boxOf('纸与墨')).toEqual(first);
  await page.mouse.move(700, 200);
  await page.mouse.wheel(-400, 0);
  // Beyond the right edge of the next, narrower window, so the card can only be seen there if the
  // map brings it back.
  await expect.poll(rightEnd).toBeGreaterThan(1200);
  await page.setViewportSize({ width: 700, height: 900 });
  await expect.poll(rightEnd).toBeLessThan(700);
  await page.setViewportSize({ width: 1480, height: 900 });

  // Who looks at it from afar goes on doing so.
  await page.mouse.wheel(-500, 0);
  await expect.poll(rightEnd).toBeGreaterThan(1100);
  const { x, y, width } = await boxOf('纸与墨');
  await page.mouse.move(x + width / 2, y + 10);
  await page.keyboard.down('Control');
  // With Control held the wheel zooms, around the pointer that was just put on the card; four
  // turns bring it below 30 percent of its width.
  for (let steps = 0; steps < 4; steps++) await page.mouse.wheel(0, 40);
  await page.keyboard.up('Control');
  await expect.poll(async () => (await boxOf('纸与墨')).width).toBeLessThan(width * 0.3);
  const far = await boxOf('纸与墨');
  await page.setViewportSize({ width: 700, height: 900 });
  await expect.poll(rightEnd).toBeLessThan(700);
  // Equal to within half a pixel: the smaller window may shift the map but not change its zoom.
  expect((await boxOf('纸与墨')).width).toBeCloseTo(far.width, 0);
  await page.setViewportSize({ width: 1480, height: 900 });
});

it('opens a large map at its top card anew in a window that becomes smaller', async () => {
  // Makes a chain in which each character is the only child of the one before: `甲乙丙` becomes
  // 甲(乙(丙)). The empty rest ends it with no children.
  const below = (titles: string): Leaf[] => (titles ? [{ title: titles[0]!, below: below(titles.slice(1)) }] : []);
  await page.evaluate((cards) => window.maps.open(cards), below('甲乙丙丁戊己庚辛'));
  await page.setViewportSize({ width: 500, height: 900 });
  // The old position could satisfy the check before the map has reacted to the new size, so it
  // gets a moment first.
  await page.waitForTimeout(300);
  await expect.poll(() => card('纸与墨').boundingBox()).toMatchObject({ x: expect.closeTo(40, 0) });
  await page.setViewportSize({ width: 1480, height: 900 });
});

it('shows a card that is out of sight before Delete takes it, and then counts each press', async () => {
  await page.evaluate(() => window.maps.open('甲乙丙丁戊'.split('').map((title) => ({ title }))));
  // Slow saves make the presses below arrive while an earlier deletion is still being written.
  await disk({ delay: 200 });
  await card('乙').click();
  await page.mouse.wheel(0, 3000);
  await expect.poll(async () => (await boxOf('乙')).y).toBeLessThan(0);
  // This first press only brings 乙 back into view. The three after it each delete a card, with the
  // selection passing to the next sibling: 乙, 丙 and 丁 go, and 甲 and 戊 remain.
  await page.keyboard.press('Delete');
  await expect.poll(async () => (await boxOf('乙')).y).toBeGreaterThan(0);
  for (let times = 0; times < 3; times++) await page.keyboard.press('Delete');
  await becomes('纸与墨(甲 戊)');
  await disk({ delay: 0 });
});

it('deletes all cards that are selected together, which also show from afar', async () => {
  const titles = '甲乙丙丁戊'.split('');
  await page.evaluate((all) => window.maps.open(all.map((title) => ({ title }))), titles);
  // Measured before zooming, as the clicks below use these places.
  const places = await Promise.all(titles.map(boxOf));
  // Control serves twice while it is held: the clicks on 乙 and 丙 add to the selection, and the
  // wheel zooms out until the cards are drawn as blocks.
  await page.keyboard.down('Control');
  for (const { x, y } of places.slice(1, 3)) await page.mouse.click(x + 20, y + 8);
  for (let times = 0; times < 12; times++) await page.mouse.wheel(0, 400);
  await page.keyboard.up('Control');
  await page.locator('.map-world[data-detail=blocks]').waitFor({ state: 'attached' });
  await expect.poll(() => page.locator('.map-node.selected').count()).toBe(2);
  await page.keyboard.press('Delete');
  await becomes('纸与墨(甲 丁 戊)');
});

it('deletes and adds one card for a key that is held a moment too long', async () => {
  const { keyboard } = page;
  await page.evaluate(() => window.maps.open('甲乙丙丁戊'.split('').map((title) => ({ title }))));
  await card('乙').click();
  // Pressing down again without letting go produces repeated key events, as a held key does. Only
  // the first of the four may delete.
  for (let times = 0; times < 4; times++) {
    await keyboard.down('Delete');
    await page.waitForTimeout(100);
  }
  await keyboard.up('Delete');
  await becomes('纸与墨(甲 丙 丁 戊)');
  await card('甲').click();
  // Six presses without a release may add one card only, which then waits for its title.
  for (let times = 0; times < 6; times++) {
    await keyboard.down('Enter');
    await page.waitForTimeout(100);
  }
  await keyboard.up('Enter');
  await page.locator('.title-edit:focus').waitFor();
  await keyboard.type('己');
  await keyboard.press('Enter');
  await becomes('纸与墨(甲 己 丙 丁 戊)');
});

it('stays with the same card while the heights of a large map become known', async () => {
  /** How far the card in the middle of the view, or the given one, moves within three seconds. */
  const watch = (given?: { id: string; x: number; y: number }) =>
    page.evaluate(async (known) => {
      const placeOf = (card: Element | null) => card?.getBoundingClientRect() ?? { x: Number.NaN, y: Number.NaN };
      const off = (card: Element) => {
        const { x, y, width, height } = card.getBoundingClientRect();
        return Math.hypot(x + width / 2 - innerWidth / 2, y + height / 2 - innerHeight / 2);
      };
      const frame = () => new Promise(requestAnimationFrame);
      const find = () => (known ? document.getElementById(known.id) : null);
      while (known && !find()) await frame();
      const [first] = known ? [find()!] : [...document.querySelectorAll('.map-node')].sort((a, b) => off(a) - off(b));
      const { id } = first!;
      const { x, y } = known ?? placeOf(first!);
      let moved = 0;
      for (const end = performance.now() + 3000; performance.now() < end; await frame()) {
        const now = placeOf(document.getElementById(id));
        moved = Math.max(moved, Math.hypot(now.x - x, now.y - y));
      }
      return { id, x, y, moved };
    }, given);
  await page.evaluate(() => window.maps.open(800));
  await page.evaluate(() => window.maps.showDeep());
  let before = await watch();
  // Repeats until a card stood perfectly still for three seconds, which means that the heights
  // have settled.
  while (before.moved !== 0) before = await watch();
  await page.evaluate(() => window.maps.start());
  // Measured from the place noted before the start, so a jump while the map is being set up counts
  // too.
  expect((await watch(before)).moved).toBeLessThan(3);
}, 90_000);

it('comes to the card asked for while the heights above it become known, and goes up when all is folded', async () => {
  // Here the movement itself is tested, so animations are switched on; the page is shared, hence
  // the reset when the test ends.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  onTestFinished(() => page.emulateMedia({ reducedMotion: 'reduce' }));
  await page.evaluate(async () => {
    // A table filled up to 400 characters: 12 for the head, then 64 whole rows of 6 and part of
    // another. This makes each card much taller than its title alone.
    const note = '| a |\n| - |\n'.padEnd(400, '| b |\n');
    await window.maps.open(Array.from({ length: 300 }, (_, at) => ({ title: `${at} 号`, note })));
  });
  const top = async (title: string) => (await card(title).boundingBox())?.y ?? Number.NaN;
  // The first is asked for before the map is there.
  for (const at of [250, 120]) {
    await page.evaluate((place) => {
      const { vault, map, patch } = window.maps.app.getState();
      const { node, card: key } = vault!.map(map!)!.root.children[place]!;
      patch({ node, card: key, reveal: { node, nonce: place } });
    }, at);
    // By then every height is known.
    await page.waitForTimeout(1500);
    // A precision of -1 allows just under 5 pixels around 140; a card that is not in the page
    // gives NaN and fails.
    expect(await top(`${at} 号`)).toBeCloseTo(140, -1);
  }
  await page.getByTitle('展开 / 收起层级').click();
  await page.getByText('全部收起').click();
  // Folding everything shortens the map greatly, so the view must follow it: the root has to end
  // up within the window's height of 900.
  await expect.poll(() => top('纸与墨')).toBeGreaterThan(0);
  expect(await top('纸与墨')).toBeLessThan(900);
});

it('leaves out the words of its buttons where they would cut off the map’s name', async () => {
  await page.evaluate(() => window.maps.open([]));
  // Text wider than its box means that the name is being cut off.
  const isCut = () => page.locator('.map-switch > span').evaluate((name) => name.scrollWidth > name.clientWidth);
  const word = page.locator('.map-bar').getByText('导出');
  await word.waitFor();
  // As wide as the words of other languages.
  const style = await page.addStyleTag({ content: '.map-pill { letter-spacing: 16px }' });
  await page.setViewportSize({ width: 700, height: 900 });
  await word.waitFor({ state: 'hidden' });
  expect(await isCut()).toBe(false);
  await page.setViewportSize({ width: 1480, height: 900 });
  await word.waitFor();
  expect(await isCut()).toBe(false);
  // The stylesheet would otherwise stay in the shared page and widen the buttons for tests that
  // follow.
  await style.evaluate((element) => (element as Element).remove());
});
