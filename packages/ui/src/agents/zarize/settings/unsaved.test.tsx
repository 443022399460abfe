/*
 * Checks what becomes of typed settings when saving them fails. `show` puts a fake agent in the
 * app store, mounts a section and gives back the function that unmounts it; `type` then edits a
 * field and leaves it, which triggers the save. The fakes throw on a change to act as a full disk.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { BareProfileSection } from './BareProfileSection.tsx';
import { ZarizePermsSection } from './ZarizePermsSection.tsx';

beforeEach(() => void vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true));

async function show(section: React.ReactNode, agent: object) {
  useAppStore.setState({ platform: { agent } as unknown as Platform });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(section));
  return () => act(async () => root.unmount());
}

async function type(field: HTMLInputElement | HTMLTextAreaElement, text: string) {
  field.focus();
  // Replaces the whole old text, from 0 to its length, so the field ends up holding exactly
  // `text`.
  field.setRangeText(text, 0, field.value.length);
  await act(async () => field.dispatchEvent(new InputEvent('input', { bubbles: true })));
  await act(async () => field.blur());
}

it('gives a rule back that the disk did not take', async () => {
  // Called without a change it is the read at mount and answers with empty lists; only a change
  // fails.
  const permRules = vi.fn(async (change?: object) => {
    if (change) throw new Error('full');
    return { deny: [], ask: [], allow: [] };
  });
  const leave = await show(<ZarizePermsSection />, { permRules });
  const field = document.querySelector<HTMLInputElement>('.perm-rules.deny input')!;
  await type(field, 'Bash(git push *)');
  expect(field.value).toBe('Bash(git push *)');
  await leave();
});

it('keeps a system prompt that was not saved, and saves it when it shows again', async () => {
  const config = { system: 'Be brief.', tools: [] as string[] };
  let isFull = true;
  // Spreads `config` so that an answer already given doesn't change when the test later assigns
  // `config.system`.
  const info = () => ({
    active: 'one',
    profiles: [{ id: 'one', name: '' }],
    config: { ...config },
    defaults: { system: 'Be brief.' },
    tools: [],
    groups: [],
    tokens: { bare: 1, full: 2 },
  });
  const setBareConfig = async ({ system }: { system: string }) => {
    if (isFull) throw new Error('full');
    config.system = system;
    return info();
  };
  const agent = { bareConfig: async () => info(), setBareConfig };
  const field = () => document.querySelector('textarea')!;
  const leave = await show(<BareProfileSection />, agent);
  await type(field(), 'Never touch the ledger.');
  await leave();
  // From here the fake accepts saves. Nothing is typed again, so the text expected below can only
  // come from what the section kept across the unmount.
  isFull = false;
  const leaveAgain = await show(<BareProfileSection />, agent);
  expect(field().value).toBe('Never touch the ledger.');
  await act(() => vi.waitFor(() => expect(config.system).toBe('Never touch the ledger.')));
  // Once saved, the kept text must be gone: the third mount has to show this newer value and not
  // the earlier typing.
  config.system = 'Changed elsewhere.';
  await leaveAgain();
  const leaveLast = await show(<BareProfileSection />, agent);
  expect(field().value).toBe('Changed elsewhere.');
  await leaveLast();
});
