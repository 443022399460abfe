/*
 * Sets up what hub tests share: short forms for fake replies and buttons, a Claude Code chat that
 * is ready for its first message, and the way into the Corvash settings. The chat setup keeps a
 * fixed order: the fake model and the project come first, because the start of the application
 * needs their values, and the view is opened only after the shell was detected.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, type TestContext } from 'vitest';
import { type Reply, startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, needShells, type Sandbox, startApplication } from '../harness/index.ts';
import { chooseFolder, openZarize } from '../zarize/steps.ts';
import { gitProject } from './through-bridge.ts';

export const PATIENT = { timeout: 40_000 };

export const call = (name: string, args: object = {}): Reply => ({ tools: [{ name, args }] });
export const bash = (command: string) => call('Bash', { command });
/**
 * Playwright ignores `exact` for a regular expression, so a pattern may match just a part of the
 * label.
 */
export const buttonsOf = (page: Page) => (name: string | RegExp) => page.getByRole('button', { name, exact: true });

export async function pick(page: Page, dial: RegExp, item: string | RegExp): Promise<void> {
  await buttonsOf(page)(dial).click();
  await page.getByRole('menuitemradio', { name: item }).click();
}

/** A new chat on Claude Code in a git project. The application has no model of its own. */
export async function startClaudeChat(
  test: TestContext,
  language: 'zh' | 'en',
  answers = (_: Sandbox): string[][] => [],
) {
  const shells = needShells(test);
  const model = await startFakeModel();
  // Registered before the rest of the setup, so the fake model is closed even when a later step
  // throws.
  onTestFinished(model.close);
  const sandbox = createSandbox();
  const root = gitProject(sandbox, {
    'cart.js': 'one\n',
    'old.txt': 'old\n',
    'docs/Read me.md': 'Hello\n',
  });
  sandbox.write({ 'home/.claude/commands/ship.md': '---\ndescription: Ships it\n---\nShip the shop.' });
  const app = await startApplication({
    sandbox,
    language,
    answers: [[root], ...answers(sandbox)],
    env: { ...shells, ...model.claudeEnv },
  });
  const { page } = app;
  page.setDefaultTimeout(PATIENT.timeout);
  // On a busy machine the version query can run out of time.
  const detect = () => page.evaluate(async () => (await window.kq.agent.corvash.detect(true))[0]!.state);
  // Each poll asks for a new detection, so one query that ran out of time does not fail the setup.
  await expect.poll(detect, PATIENT).toBe('ok');
  await openZarize(page);
  await chooseFolder(page);
  await pick(page, /^(引擎|Engine)/, 'Corvash');
  await buttonsOf(page)(/Claude Code/).waitFor();
  const read = (name: string) => readFileSync(join(root, name), 'utf8');
  // The newest request's messages as JSON text, in which line breaks and quotes are escaped. It
  // throws when no request has come yet.
  const history = () => JSON.stringify(model.requests.at(-1)!.body.messages);
  return { app, page, model, root, sandbox, read, history, button: buttonsOf(page) };
}

/** Answers a function that finds a shell's row by its name. */
export async function openHubSettings(page: Page) {
  await page.locator('.toolbar').waitFor();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog').getByRole('button', { name: 'Corvash' }).click();
  return (name: string) => page.getByRole('group', { name, exact: true });
}
