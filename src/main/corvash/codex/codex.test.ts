/*
 * Checks how Codex's models and account are read, without the real program: a scripted shell plays
 * back prepared answers and records what it hears. The model tests share one launch setting and
 * make a fresh model list each, so that no cache leaks from one to the next. Tiers and accounts
 * are tested on plain data.
 */
import { expect, it } from 'vitest';
import { scriptedShell } from '../../../../tests/harness/scripted-shell.ts';
import { parseCodexAccount } from './login.ts';
import { codexDefaultTiers, createCodexModels } from './models.ts';

const launch = { env: {}, version: '1' };

it('reads every page of the models, and asks again only after the cache was cleared', async () => {
  const usual = {
    model: 'b',
    displayName: 'B',
    isDefault: true,
    supportedReasoningEfforts: [{ reasoningEffort: 'low' }],
  };
  // The cursor of the first page must be sent back to get the second. The hidden model must not
  // show up in the list.
  const pages = [{ data: [{ model: 'a' }, { model: 'h', hidden: true }], nextCursor: 'p2' }, { data: [usual] }];
  const { path, heard } = scriptedShell({ results: { 'model/list': pages } });
  const { listCodexModels, codexModelInfo, clearModelCache } = createCodexModels();
  expect((await listCodexModels(path, launch)).models).toEqual([
    { id: 'default', name: 'B', efforts: ['low'], default: false, resolved: 'b' },
    { id: 'a', name: 'a', default: false },
    { id: 'b', name: 'B', efforts: ['low'], default: true },
  ]);
  await listCodexModels(path, launch);
  // Two listings, but one launch, one handshake and one request for each of the two pages: five
  // entries.
  expect(heard()).toEqual(['app-server', 'initialize', 'initialized', 'model/list', 'model/list p2']);
  expect([codexModelInfo(path)?.resolved, codexModelInfo('/other')]).toEqual(['b', undefined]);
  clearModelCache();
  await listCodexModels(path, launch);
  // The same five entries once more after the clearing.
  expect(heard()).toHaveLength(10);
});

it.each([
  ['is missing', () => '/no/such/codex'],
  ['exits', () => scriptedShell({ prints: { 'app-server': 'no' } }).path],
  ['talks nonsense', () => scriptedShell({ results: { 'model/list': [{ data: [7] }] } }).path],
])('lists only the default, and caches nothing, when Codex %s', async (_, make) => {
  const [path, { listCodexModels, codexModelInfo }] = [make(), createCodexModels()];
  expect(await listCodexModels(path, launch)).toEqual({ models: [{ id: 'default', name: '默认', default: true }] });
  expect(codexModelInfo(path)).toBeUndefined();
});

// Versions compare as numbers within a family, so 6 beats 5.6 and 6.2 beats 6. The default is not
// taken for `large`, although its name says `9 Sol`.
it('fills each tier with the newest model of its family', () => {
  const ids = ['default', 'gpt-6-sol', 'gpt-6.2-sol', 'gpt-6.2-astra', 'gpt-6.1-terra', 'gpt-5.6-luna', 'gpt-6-luna'];
  expect(codexDefaultTiers(ids.map((id) => ({ id, name: id === 'default' ? '9 Sol' : id })))).toEqual({
    small: 'gpt-6-luna',
    medium: 'default',
    large: 'gpt-6.2-sol',
    max: 'gpt-6.2-astra',
  });
});

// The email must not reach the result.
it.each([
  [
    { account: { planType: 'plus', email: 'me@a.test' }, requiresOpenaiAuth: true },
    { state: 'in', plan: 'plus' },
  ],
  [{ account: { type: 'apiKey' } }, { state: 'in', plan: 'api' }],
  [{ account: null, requiresOpenaiAuth: false }, { state: 'gateway' }],
  [{}, { state: 'unknown' }],
])('reads the account %j', (answer, expected) => expect(parseCodexAccount(answer)).toEqual(expected));
