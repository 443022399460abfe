/*
 * Mounts the bots' views in a DOM over a fake platform whose `rpc` notes the name of every method
 * asked for. The first test shows them as to a remote device with limited rights, clicks through
 * the buttons and switches, and compares the methods asked for that need more than 'view' with
 * those expected. The second reads which options the selects have chosen. `show` has to run first,
 * since it empties the record and fills the stores.
 */
import type { BotListEntry, BotRoutine } from '@lumivane/core/bots';
import { botMethodNeed, type DevicePerm, permAllows } from '@lumivane/core/device-rights';
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useAppStore } from '../frame/app/index.ts';
import type { Platform } from '../kit/platform/index.ts';
import { BotSidebar } from './list/index.ts';
import { DetailTab } from './panel/Detail.tsx';
import { SettingsTab } from './panel/Settings.tsx';
import { BotHostSettings, BotRules } from './settings/index.ts';
import { useBotsStore } from './store/index.ts';

vi.hoisted(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true));

const bot = {
  id: 'b',
  name: 'Ada',
  instructions: '',
  avatar: {},
  host: {},
  externalEdit: { file: 'bot.md', hash: 'x' },
};
const config = { botId: 'b', workspace: '/b', extraRead: [], notify: 'all', tools: {} };
const entry = { bot, config, mine: true, state: { runs: 0 } } as unknown as BotListEntry;
const routine = {
  ...{ id: 'r', botId: 'b', name: 'Mail', prompt: 'Read it', spec: { kind: 'every', minutes: 60 } },
  ...{ allow: { hosts: [], sets: [] }, runs: [], enabled: true, next: 0, created: '' },
} as unknown as BotRoutine;
const rule = { id: '1', list: 'ask', text: 'Mails', match: null, hits: 0 };
const model = { provider: 'p', id: 'm', name: 'Nova', levels: ['low', 'high'] };
/**
 * A method that isn't listed here is refused, so a view that asks for it takes its failure path.
 */
const answers: Record<string, object> = {
  'memory.get': { botId: 'b', rev: 1, entries: [{ id: '1', tier: 'core', text: 'Likes tea' }] },
  'activity.list': { items: [{ at: 1, k: 'call', runId: 'x', callId: 'y', tool: 'app_card' }], more: false },
  'usage.get': { byBot: {}, today: { usd: 0 }, month: { usd: 0 } },
  'rules.get': { book: { ask: [rule], allow: [{ ...rule, id: '2', list: 'allow' }], pending: [{ ...rule, id: '3' }] } },
  'host.settings.get': {
    settings: { name: 'Desk', dedicated: false, notify: {}, auditDays: 30 },
    limits: { approvalExpiryMin: 30 },
  },
  'catalog.get': { models: [model], defaultModel: model, defaultEffort: 'high' },
};

const asked = new Set<string>();
const rpc = async (method: string) => {
  // Noted before the refusal below, so that an action counts as offered even though it has no
  // answer here.
  asked.add(method);
  if (!answers[method]) throw new Error('refused');
  return answers[method];
};
const bots = { rpc, on: () => () => {} };

async function show(view: ReactNode, perm?: DevicePerm) {
  asked.clear();
  // Without `perm` the key `viaRemote` is left out altogether, and the views find no remote rights
  // to obey.
  useAppStore.setState({ platform: { bots, ...(perm && { viaRemote: { perm } }) } as unknown as Platform });
  useBotsStore.setState({ bots: { b: entry }, routines: { r: routine }, ready: true, status: 'ok' });
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  // `pressAll` searches the whole document, so a view left over from one case would be clicked in
  // the next.
  onTestFinished(async () => {
    await act(async () => root.unmount());
    place.remove();
  });
  await act(async () => root.render(view));
  return place;
}

/** Presses all that can be pressed, and then what that has brought. */
async function pressAll(): Promise<void> {
  const pressed = new Set<Element>();
  // The list of a query is static: what a click opens in the first round is found only in the
  // second, and so on through four rounds.
  for (let round = 0; round < 4; round++)
    for (const control of document.querySelectorAll<HTMLElement>('button, input[role="switch"]')) {
      // An earlier click of the same round may have removed the control. One that is disabled
      // isn't marked as pressed and gets another chance in a later round.
      if (pressed.has(control) || !control.isConnected || control.matches(':disabled')) continue;
      pressed.add(control);
      await act(async () => control.click());
    }
}

it.each<[DevicePerm, string[]]>([
  ['view', []],
  ['operate', ['routines.runNow']],
])('offers a device that may %s nothing that the computer refuses it', async (perm, offered) => {
  await show(
    <>
      <BotSidebar />
      <DetailTab entry={entry} />
      <SettingsTab entry={entry} />
      <BotRules />
      <BotHostSettings />
    </>,
    perm,
  );
  await pressAll();
  // Merely showing the views loads data with methods that need 'view'. Sorting makes the result
  // independent of the order of clicks.
  const needs = [...asked].filter((method) => botMethodNeed(method) !== 'view').sort();
  expect(needs).toEqual(offered);
  expect(document.querySelector('[aria-label="全部暂停"]') !== null).toBe(
    permAllows(perm, botMethodNeed('host.stopAll')),
  );
  expect(document.body.textContent).toContain('这台设备不能改这些设置');
});

it('names the model and the effort that a bot takes over from Zarize', async () => {
  const place = await show(<SettingsTab entry={entry} />);
  const chosen = [...place.querySelectorAll('select')].map((select) => select.selectedOptions[0]?.textContent);
  // No choice is set in `config`, so both names come from 'catalog.get': the model 'Nova' and the
  // effort 'high'.
  expect(chosen).toEqual(expect.arrayContaining(['跟随 Zarize（Nova）', '跟随 Zarize（较高）']));
  expect(place.textContent).not.toContain('这台设备不能改');
});
