import { existsSync, readFileSync } from 'node:fs';
import { describe, expect, it, onTestFinished } from 'vitest';
import { gate, startFakeModel, textOf } from '../harness/fake-model.ts';
import { createSandbox, startApplication, step } from '../harness/index.ts';
import { isRunning } from '../harness/processes.ts';
import { answered, chooseFolder, composer, openZarize, say } from './steps.ts';

const WORDS = {
  zh: {
    ask: '改掉问候语里的错字',
    allow: '允许',
    deny: '拒绝',
    why: '写下拒绝的原因',
    waiting: '待批准',
    interject: '插话',
    stopped: '已停止',
    rewindTo: '回到这条消息之前',
    rewind: '回退',
  },
  en: {
    ask: 'Fix the typo in the greeting',
    allow: 'Allow',
    deny: 'Deny',
    why: 'Reason for denying',
    waiting: 'Approve',
    interject: 'Interject',
    stopped: 'Stopped',
    rewindTo: 'Rewind to before this message',
    rewind: 'Rewind',
  },
};

/** With a byte order mark, Windows line ends and no last one: whatever a careless restore would lose. */
const ORIGINAL = Buffer.from('\uFEFF// 问候\r\nexport const greeting = "Helo";\r\n\t// end ');
const FIX = { name: 'edit_file', args: { path: 'greet.js', old_text: 'Helo', new_text: 'Hello' } };

describe.each(['zh', 'en'] as const)('a change from asking to taking back, in %s', (language) => {
  const words = WORDS[language];

  it('denies, allows, interjects, stops and rewinds', { timeout: 120_000 }, async () => {
    const model = await startFakeModel();
    onTestFinished(model.close);
    const sandbox = createSandbox();
    const inProject = (path = '') => sandbox.path(`home/shop${path && `/${path}`}`);
    const greeting = () => readFileSync(inProject('greet.js'));
    const files = { 'home/shop/greet.js': ORIGINAL };
    let app = await startApplication({ language, sandbox, files, env: model.env, answers: [[inProject()]] });
    const { page } = app;
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    const lastRequest = () => model.requests.at(-1)!.body.messages.map(textOf).join('\n');

    await step('chooses a folder and names a file', async () => {
      await openZarize(page);
      await chooseFolder(page);
      await page.getByRole('heading', { name: /shop/ }).waitFor();

      await composer(page).fill('See @GRE');
      await page.getByRole('option', { name: 'greet.js' }).waitFor();
      await composer(page).press('Enter');
      expect(await composer(page).inputValue()).toBe('See @greet.js ');
    });

    await step('denies a change', async () => {
      // Reading asks nobody. The change does, and an Enter in the composer is no answer.
      model.reply({ tools: [{ name: 'read_file', args: { path: 'greet.js' } }] }, { text: 'A typo.', tools: [FIX] });
      model.always('Left as it is.');
      await say(page, words.ask);
      await button(words.allow).waitFor();
      await page.locator('.vibe-row', { hasText: words.ask }).getByText(words.waiting).waitFor();
      await page.keyboard.press('Enter');
      expect(model.requests[0]!.system).toContain(inProject());
      await page.getByRole('textbox', { name: words.why }).fill('Not yet, please');
      await button(words.deny).click();
      await answered(page, 'Left as it is.');
      expect(greeting()).toEqual(ORIGINAL);
      expect(lastRequest()).toContain('Not yet, please');
    });

    // A card survives a reload of the page.
    const writing = gate();
    await step('allows it after a reload', async () => {
      const create = { name: 'write_file', args: { path: 'docs/notes.md', content: 'Fixed.\n' } };
      model.reply({ tools: [FIX] }, { text: ['Now the notes.', writing], tools: [create] }, 'Both are done.');
      await say(page, 'Now do it');
      await button(words.allow).waitFor();
      await page.reload();
      await page.locator('.chat-thread').getByRole('button', { name: words.allow, exact: true }).click();
      await page.getByText('Now the notes.').waitFor();
      expect(greeting().toString()).toBe(ORIGINAL.toString().replace('Helo', 'Hello'));
    });

    await step('interjects', async () => {
      // What is typed meanwhile waits, until it is pushed into the running turn.
      await say(page, 'Keep the notes short');
      await button(words.interject).click();
      await button(words.interject).waitFor({ state: 'detached' });
      writing.open();
      await button(words.allow).click();
      await answered(page, 'Both are done.');
      expect(model.requests.at(-1)!.last).toContain('Keep the notes short');
      expect(readFileSync(inProject('docs/notes.md'), 'utf8')).toBe('Fixed.\n');
    });

    await step('stops a command', async () => {
      // Stopping ends the command with its children, and gives back what was queued.
      const pidFile = sandbox.path('home/pids');
      model.reply({ tools: [{ name: 'bash', args: { command: `sleep 300 & echo $$ $! > ${pidFile}; wait` } }] });
      await say(page, 'Run the slow check');
      await button(words.allow).click();
      await expect
        .poll(() => existsSync(pidFile) && readFileSync(pidFile, 'utf8'), { timeout: 15_000 })
        .toMatch(/\d \d/);
      const pids = readFileSync(pidFile, 'utf8').trim().split(' ').map(Number);
      expect(pids.map(isRunning)).toEqual([true, true]);
      await say(page, 'And then commit');
      await page.locator('.queued').waitFor();
      const asked = model.requests.length;
      await composer(page).press('Escape');
      await answered(page, words.stopped);
      await page.locator('.chip[data-tool="bash"][data-status="err"]').waitFor();
      await expect.poll(() => pids.map(isRunning), { timeout: 15_000 }).toEqual([false, false]);
      await expect.poll(() => composer(page).inputValue()).toBe('And then commit');
      expect(model.requests).toHaveLength(asked);
    });

    await step('rewinds', async () => {
      // Back to before the change.
      await composer(page).fill('');
      const change = page.locator('[data-message]', { hasText: 'Now do it' }).last();
      await change.hover();
      await change.getByRole('button', { name: words.rewindTo }).click();
      await page.getByRole('dialog').getByText('notes.md').waitFor();
      await button(words.rewind).click();
      await expect.poll(() => composer(page).inputValue(), { timeout: 15_000 }).toBe('Now do it');
      expect(greeting()).toEqual(ORIGINAL);
      expect(existsSync(inProject('docs/notes.md'))).toBe(false);
      await page.getByRole('dialog').waitFor({ state: 'detached' });
    });

    await step('restarts', async () => {
      // After a restart the model knows what stayed, and nothing of what was taken back.
      app = await app.restart();
      model.always('I remember.');
      await say(app.page, 'Where were we?');
      await answered(app.page, 'I remember.');
      expect(lastRequest()).toContain(words.ask);
      expect(lastRequest()).not.toMatch(/Now do it|Keep the notes short|slow check/);
    });
  });
});
