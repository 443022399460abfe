/*
 * Asks a fake model about the open song from the chat panel, then checks what the model was sent,
 * that the conversation can be reopened after a new one was started, and how it is stored on disk.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { startMusic } from '../harness/index.ts';

const soon = { timeout: 15_000 };

it('talks about the open song, and keeps its conversations apart from all others', async () => {
  const model = await startFakeModel('A minor it is.');
  onTestFinished(model.close);
  const app = await startMusic({ language: 'en', env: model.env });
  const { page, sandbox } = app;
  await page.keyboard.press('Control+Shift+Backslash');
  const panel = page.locator('.mu-chat');
  await panel.locator('textarea').fill('Which key?');
  await panel.locator('textarea').press('Enter');
  await panel.getByText('A minor it is.').waitFor(soon);
  // Joins the text of all messages from all requests, so it doesn't matter which of them carries
  // the mode and the tempo.
  const asked = model.requests.flatMap(({ body }) => body.messages.map(textOf)).join('\n');
  expect(asked).toContain('The user is talking to you from Music mode');
  expect(asked).toContain('Tempo: 120 BPM');

  await panel.getByRole('button', { name: 'New chat' }).last().click();
  await panel.getByText('Say what this song needs').waitFor();
  await panel.locator('.vp-title').click();
  await page.getByRole('menuitem').first().click();
  await panel.getByText('A minor it is.').waitFor();
  const chats = join(sandbox.library, '.vibe/.ai/chats');
  const saved = readdirSync(chats).map((name) => JSON.parse(readFileSync(join(chats, name), 'utf8')));
  // The single entry shows that the new chat, in which nothing was said, left no file, and that
  // the saved one names its song.
  expect(saved.map(({ music }) => music)).toEqual([expect.stringMatching(/\.tessik\.json$/)]);
}, 90_000);
