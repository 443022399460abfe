import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { connectCodex } from '../harness/fake-responses.ts';
import { createSandbox, needShells, startApplication, step } from '../harness/index.ts';
import { answered, chooseFolder, composer, openZarize, say } from '../zarize/steps.ts';
import { gitProject } from './through-bridge.ts';

const PATIENT = { timeout: 60_000 };

it('reaches skills, rewind and its undo, goals and branches in a chat on Codex', { timeout: 400_000 }, async (test) => {
  const env = needShells(test);
  const model = await startFakeModel();
  onTestFinished(model.close);
  const sandbox = createSandbox();
  const root = gitProject(sandbox, { 'a.txt': 'a\n' });
  sandbox.write({
    'home/.agents/skills/tides/SKILL.md': '---\nname: tides\ndescription: Reads tables\n---\nEbb first.',
  });
  connectCodex(model, sandbox.home);
  const { page } = await startApplication({ sandbox, language: 'en', answers: [[root]], env });
  page.setDefaultTimeout(PATIENT.timeout);
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  const heard = (...texts: string[]) =>
    texts.map((text) => JSON.stringify(model.requests.at(-1)!.body.messages).includes(text));
  async function turn(text: string, reply: string): Promise<void> {
    model.reply(reply);
    await say(page, text);
    await answered(page, reply);
  }
  async function rewind(): Promise<void> {
    await page.locator('.user-message').last().hover();
    await button('Go back to before this turn').last().click();
    await page.getByRole('dialog').waitFor();
    await page.getByRole('dialog').getByRole('button').last().click();
    await page.locator('.hub-pill').getByRole('button', { name: 'Undo' }).waitFor();
  }

  await step('chooses Codex', async () => {
    // On a busy machine the version query can run out of time.
    const detect = () => page.evaluate(async () => (await window.kq.agent.corvash.detect(true))[1]!.state);
    await expect.poll(detect, PATIENT).toBe('ok');
    await openZarize(page);
    await chooseFolder(page);
    await button(/^Engine/).click();
    await page.getByRole('menuitemradio', { name: 'Corvash' }).click();
    await button(/^Shell and model/).click();
    await page.locator('[aria-pressed]', { hasText: 'Codex' }).click();
    await page.keyboard.press('Escape');
  });

  await step('uses a skill', async () => {
    await composer(page).fill('/');
    await page.getByRole('option', { name: /tides.*Reads tables/ }).waitFor();
    await turn('/tides at Brest', 'High at six.');
    expect(heard('$tides at Brest', 'Ebb first.')).toEqual([true, true]);
  });

  await step('rewinds and undoes that', async () => {
    await turn('And Dover?', 'High at nine.');
    await rewind();
    await page.locator('.hub-pill').getByRole('button', { name: 'Undo' }).click();
    await answered(page, 'High at nine.');
    await turn('And Hull?', 'High at ten.');
    expect(heard('And Dover?')).toEqual([true]);
    await rewind();
  });

  await step('stops a goal and reaches it', async () => {
    model.reply({ text: 'Listing ports', end: 'stall' });
    await say(page, '/goal List all ports --budget 500k');
    await page.getByText('Listing ports').waitFor();
    expect(heard('And Dover?', 'And Hull?', 'List all ports')).toEqual([true, false, true]);
    await page.locator('.composer-go.stop').click();
    await button('Continue').waitFor();
    model.reply({ tools: [{ name: 'update_goal', args: { status: 'complete' } }] }, 'All listed.');
    await button('Continue').click();
    await answered(page, 'All listed.');
    await button('Clear').click();
    await button('Clear').waitFor({ state: 'detached' });
  });

  await step('branches', async () => {
    await page.locator('.answer').first().hover();
    await button('Branch from here').first().click();
    await page.locator('.vp-title', { hasText: /branch/i }).waitFor();
    await turn('And Cork?', 'High at two.');
    expect(heard('Ebb first.', 'And Dover?')).toEqual([true, false]);
    expect(await page.getByRole('alert').count()).toBe(0);
  });
});
