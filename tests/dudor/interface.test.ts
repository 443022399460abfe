/*
 * Plays one long chat through the English interface, switching engines on the way, with a scripted
 * model behind it. The helpers before the single test are its chapters: each acts on the page and
 * then checks both what is shown and what the model was sent. They share the page and the
 * conversation, and later chapters look for messages, files and answers of earlier ones, so their
 * order cannot be changed. Replies are queued before the message that uses them.
 */
import { readFileSync, renameSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it } from 'vitest';
import { type FakeModel, gate, startFakeModel, textOf } from '../harness/fake-model.ts';
import { type Application, createSandbox, startApplication } from '../harness/index.ts';
import { answered, chooseFolder, composer, openZarize, say } from '../zarize/steps.ts';

/**
 * An extension written into the sandbox as a source file. `/burn` fails at once. `/order` goes
 * through a choice, a text field and a confirmation, then sets a status, a notice and the
 * composer's text. Three seconds later it changes the status and tries to send a message, which
 * leaves time to see `Cooking` before `Served`.
 */
const ASKING = `export default (pi) => {
pi.registerCommand('burn', {
  async handler() {
    throw new Error('No gas');
  },
});
pi.registerCommand('order', {
  description: 'Takes an order',
  async handler(_, { ui }) {
    const dish = await ui.select('Which dish?', ['Soup', 'Rice']);
    const name = await ui.input('For whom?');
    const isSure = await ui.confirm('Order it?', dish);
    ui.setStatus('order', '\\x1b[32mCooking\\x1b[0m');
    ui.notify([dish, name, isSure].join(' / '));
    ui.setEditorText('Is it ready?');
    setTimeout(() => {
      ui.setStatus('order', 'Served');
      pi.sendUserMessage('Thank the cook');
    }, 3000);
  },
});
};`;
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

let app: Application;
let page: Page;
let model: FakeModel;
/**
 * Playwright ignores `exact` when the name is a regular expression, so `/^Engine/` still matches a
 * label that goes on with the engine's name.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const history = () => model.requests.at(-1)!.body.messages.slice(1).map(textOf).join('\n');

async function pickEngine(name: string): Promise<void> {
  await button(/^Engine/).click();
  await page.getByRole('menuitemradio', { name }).click();
}

async function ask(text: string, answer: string): Promise<void> {
  // The reply has to be queued first, or the request could arrive before there is an answer for
  // it.
  model.reply(answer);
  await say(page, text);
  await answered(page, answer);
}

beforeAll(async () => {
  model = await startFakeModel();
  // Created before the application, because `answers` needs the folder's path at the start.
  const sandbox = createSandbox();
  const files = {
    'home/shop/greet.js': 'say("Helo");\n',
    'home/shop/.lumivane/skills/rhyme/SKILL.md': '---\nname: rhyme\ndescription: Rhymes\n---\nAnswer in couplets.',
    'home/order.ts': ASKING,
  };
  const answers = [[sandbox.path('home/shop')]];
  app = await startApplication({ sandbox, files, answers, language: 'en', env: model.env });
  page = app.page;
  await openZarize(page);
  await chooseFolder(page);
  return model.close;
});

/** Runs a message on the engine that was picked a moment before. */
async function switchAndSend() {
  await ask('Go on', 'Built in.');
  // The text is typed before the engine is picked, so that Enter follows the switch directly.
  // `edit` among the tools shows that Pi got the message, and the history shows that it also got
  // the exchange held on the other engine.
  await composer(page).fill('Who now?');
  model.reply('Pi now.');
  await pickEngine('Dudor');
  await composer(page).press('Enter');
  await answered(page, 'Pi now.');
  expect(model.requests.at(-1)!.tools).toContain('edit');
  expect(history()).toBe('Go on\nBuilt in.\nWho now?');
}

/** Shows what Pi is about to change, what it changed and what a command printed. */
async function seeChanges() {
  const edit = (oldText: string) => ({
    name: 'edit',
    args: { path: 'greet.js', edits: [{ oldText, newText: 'Hello' }] },
  });
  // Four requests make up this turn. The read goes through without a click, while the edit and the
  // command each wait for `Allow`. The command prints 42 and exits with 3, so its chip has to show
  // output and failure together.
  model.reply(
    { tools: [{ name: 'read', args: { path: 'greet.js' } }] },
    { tools: [edit('Helo')] },
    { tools: [{ name: 'bash', args: { command: 'node -p "6 * 7"; exit 3' } }] },
    'Mended.',
  );
  await say(page, 'Fix it');
  // The card must show the line as it will be, before the edit is allowed.
  await page.locator('.card-detail').getByText('say("Hello");').waitFor();
  await button('Allow').click();
  await page.locator('.card-detail').getByText('exit 3').waitFor();
  await button('Allow').click();
  await answered(page, 'Mended.');
  for (const tool of ['edit', 'bash']) await page.locator(`.chip[data-tool=${tool}] .chip-head`).click();
  expect(await page.locator('.chip[data-tool=edit]').innerText()).toMatch(/Edited.*greet\.js.*Helo.*Hello/s);
  expect(await page.locator('.chip[data-tool=bash]').innerText()).toMatch(/Exit code 3.*42/s);
}

/** Takes pictures, skills and follow-ups. */
async function attachAndQueue() {
  // A file cannot be pasted from outside the page, so the bytes become a `File` in a made-up
  // clipboard event that the composer receives.
  await composer(page).evaluate((box, data) => {
    const clipboardData = new DataTransfer();
    const bytes = Uint8Array.from(atob(data), (char) => char.charCodeAt(0));
    clipboardData.items.add(new File([bytes], 'dot.png', { type: 'image/png' }));
    box.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  }, DOT);
  await page.locator('.composer img').waitFor();
  // Holds the first answer open after `A dot.`, so `/rhyme it` is sent while the turn still runs
  // and has to queue. Opening the gate ends that answer and lets the follow-up go, with the
  // skill's text in place.
  const writing = gate();
  model.reply({ text: ['A dot.', writing] }, 'A spot.');
  await say(page, 'What is this?');
  await page.getByText('A dot.').waitFor();
  expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('data:image/');
  await say(page, '/rhyme it');
  await page.locator('.queued').waitFor();
  writing.open();
  await answered(page, 'A spot.');
  expect(model.requests.at(-1)!.last).toContain('Answer in couplets.');
}

/** Tries again a message that never reached Pi, without taking an earlier one for it. */
async function retryUnsent() {
  const [here, away] = [app.sandbox.path('home/shop'), app.sandbox.path('home/away')];
  await page.evaluate(() => window.kq.agent.proExtension('bookmark', false));
  // With its folder gone the message cannot be sent. The text is `Go on` because the chat already
  // began with those words: a retry that took the first one for it would lose what lies between,
  // and the pattern below asks for both, with `A spot.` just before the second.
  renameSync(here, away);
  await say(page, 'Go on');
  await answered(page, 'The project folder is gone');
  renameSync(away, here);
  model.reply('Going on.');
  await button('Retry').click();
  await answered(page, 'Going on.');
  expect(history()).toMatch(/^Go on.*A spot\.\nGo on$/s);
}

/** Shows a turn in a second window. */
async function allowElsewhere() {
  const other = await app.newWindow();
  await openZarize(other);
  await answered(other, 'Going on.');
  model.reply({ tools: [{ name: 'write', args: { path: 'new.txt', content: 'new' } }] }, 'Written.');
  await say(page, 'Write one');
  // The card is answered in the window that did not send the message, and both windows have to
  // show the end of the turn.
  await other.getByRole('button', { name: 'Allow', exact: true }).click();
  await Promise.all([answered(page, 'Written.'), answered(other, 'Written.')]);
  expect(readFileSync(app.sandbox.path('home/shop/new.txt'), 'utf8')).toBe('new');
  await other.close();
}

/** Reaches the commands, dialogs and status lines of extensions, also as Reruvovid. */
async function useExtensions() {
  await composer(page).fill('/');
  await page.getByRole('option', { name: /session-name/ }).waitFor();
  await say(page, '/plan ');
  await answered(page, 'Plan mode enabled');
  await page.locator('.dudor-bar').getByText('plan').waitFor();

  await page.evaluate(
    (path) => window.kq.agent.setBareConfig({ tools: ['grep'], paths: [path] }),
    app.sandbox.path('home/order.ts'),
  );
  await pickEngine('Reruvovid');
  await ask('Bare now?', 'Bare.');
  // Names with `widget` are left out of the comparison; of the rest only the configured `grep` may
  // remain. The status line that `/plan` set must be gone too.
  expect(model.requests.at(-1)!.tools.filter((name) => !name.includes('widget'))).toEqual(['grep']);
  expect(history()).toContain('Written.');
  expect(await page.locator('.dudor-bar').count()).toBe(0);
  await say(page, '/burn ');
  await answered(page, 'An extension failed: /burn: No gas');
  await say(page, '/order ');
  await button('Rice').click();
  await page.getByRole('textbox', { name: 'For whom?' }).fill('Ada');
  await button('Submit').click();
  await button('Allow').click();
  await answered(page, 'Rice / Ada / true');
  // The extension wraps this word in terminal colour codes, which must not show.
  expect(await page.locator('.dudor-bar').innerText()).toBe('Cooking');
  expect(await composer(page).inputValue()).toBe('Is it ready?');
  // What it does later shows, too, but no answer begins that nobody has asked for.
  await page.locator('.dudor-bar').getByText('Served').waitFor();
  await page.getByText('wanted to start an answer by itself').waitFor();

  model.reply('Aside.');
  await say(page, '/side By the way?');
  await page.getByText('Aside.').waitFor();
  // The aside gets the same tools and sees the chat so far, although it is asked beside it.
  expect(model.requests.at(-1)!.tools).toContain('grep');
  expect(history()).toMatch(/Going on\..*By the way\?/s);

  // Playwright refuses to click when several elements match, hence the first one.
  await button(/^Engine/)
    .first()
    .click();
  await page.getByText('Zarize settings').click();
  await page.getByText('Official extensions for Dudor').click();
  await page.getByRole('checkbox', { name: /To-do list tool/ }).click();
  await expect.poll(() => readFileSync(app.sandbox.path('data/pi-extensions.json'), 'utf8')).not.toContain('todo');
}

// A retry would start with the chat and files that the failed run left behind, so there is none.
it('serves one long chat in the English interface', { timeout: 300_000, retry: 0 }, async () => {
  await switchAndSend();
  await seeChanges();
  await attachAndQueue();
  await retryUnsent();
  await allowElsewhere();
  await useExtensions();
});
