/*
 * Checks the wording of callFate and callTarget against small hand-made events, with English as
 * the language.
 */
import type { AuditEvent } from '@lumivane/ai/bots/ports';
import { setLang } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { afterAll, beforeEach, expect, it } from 'vitest';
import { callFate, callTarget } from './activity.ts';

// The expected strings are English, so the language is set before each test and put back to
// Chinese at the end.
beforeEach(() => setLang('en'));
afterAll(() => setLang('zh'));

const before = (verdict: string) => ({ phase: 'before', verdict });
const outcome = (ok: boolean) => ({ phase: 'outcome', verdict: 'allow', ok });

// Events stand newest first, the outcome ahead of the check. A question without an outcome reads
// as not done, while a refusal needs no outcome to be final.
it.each([
  ['', [outcome(true), before('allow')]],
  ['Failed', [outcome(false), before('allow')]],
  ['Asked you', [outcome(true), before('ask')]],
  ['Asked you · Not done', [before('ask')]],
  ['Asked you · Outcome uncertain', [{ phase: 'outcome', unsure: true }, before('ask')]],
  ['Not allowed', [before('refuse')]],
  ['Draft', [before('draft')]],
])('says %j of a call with %j', (fate, call) => expect(callFate(call as object[] as AuditEvent[])).toBe(fate));

// Six changed files give four names and '2 more'. The .set.json path adds no name beside the
// cards.
it.each<[string, object[]]>([
  [
    'mail · send_email · boss@shop.example · Prices',
    [outcome(true), { target: { mcp: { server: 'mail', tool: 'send_email' } }, subject: 'boss@shop.example · Prices' }],
  ],
  ['Tea · Green, Tea · Black', [{ ...outcome(true), touched: ['tea/.set.json', 'tea/cards/1.md', 'tea/cards/2.md'] }]],
  [
    'Tea · a.pdf, Tea · b.pdf, Tea · c.pdf, Tea · d.pdf and 2 more',
    [{ ...outcome(true), touched: [...'abcdef'].map((name) => `tea/sources/${name}.pdf`) }],
  ],
  ['npm test', [{ ...outcome(true), target: { command: 'npm test' } }]],
])('says %j of what a call was about', (words, call) => {
  // Keyed as set/id: tea/cards/1.md is looked up as tea/1.
  const titles: Record<string, string> = { 'tea/1': 'Green', 'tea/2': 'Black' };
  const vault = {
    sets: new Map([['tea', { meta: { name: 'Tea' } }]]),
    known: { card: (key: string) => ({ title: titles[key] }) },
  } as unknown as Vault;
  expect(callTarget(call as AuditEvent[], vault)).toBe(words);
});
