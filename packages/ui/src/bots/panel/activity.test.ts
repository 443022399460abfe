import type { AuditEvent } from '@lumivane/ai/bots/ports';
import { setLang } from '@lumivane/core/i18n';
import { afterAll, beforeEach, expect, it } from 'vitest';
import { callFate } from './activity.ts';

beforeEach(() => setLang('en'));
afterAll(() => setLang('zh'));

const before = (verdict: string) => ({ phase: 'before', verdict });
const outcome = (ok: boolean) => ({ phase: 'outcome', verdict: 'allow', ok });

it.each([
  ['', [outcome(true), before('allow')]],
  ['Failed', [outcome(false), before('allow')]],
  ['Asked you', [outcome(true), before('ask')]],
  ['Asked you · Not done', [before('ask')]],
  ['Not allowed', [before('refuse')]],
])('says %j of a call with %j', (fate, call) => expect(callFate(call as object[] as AuditEvent[])).toBe(fate));
