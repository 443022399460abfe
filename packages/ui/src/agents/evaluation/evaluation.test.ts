/*
 * Exercises the evaluation from the validity of checks to the score, without a phone or a model.
 * Cases and cards are built from small valid bases with a few fields overridden. The last test
 * runs a hand-written transcript through `digestTranscript` and hands the result to `scoreCase`,
 * so it covers how the two fit together.
 */
import { expect, it } from 'vitest';
import type { ApprovalCard } from '../chat/index.ts';
import { checkError, type EvalCase, type EvalCheck } from './cases.ts';
import { digestTranscript } from './digest.ts';
import { fillCase } from './fill.ts';
import { scriptedDecision } from './run.ts';
import { numbersCovered, scoreCase } from './score.ts';

/**
 * A valid case without checks, spread into others so that a test names only what it is about.
 */
const plain: EvalCase = { id: 'a', category: 'chat', goal: 'Find it', expect: 'succeeded', checks: [] };

// The cast below admits checks that the types forbid, such as the type `guess`. The last row is a
// sound check and expects null.
it.each([
  [{ type: 'answer_contains', all: ['a', ''] }, 'all 为空或含空串'],
  [{ type: 'answer_grounded', minItems: 0 }, 'minItems 要 ≥ 1'],
  [{ type: 'probe_equals', probe: 'keys', expected: 'x' }, '用了白名单外的探针：keys'],
  [{ type: 'evidence_numbers', pattern: '\\d', from: 3, to: 1 }, 'from、to 要是整数且 from ≤ to'],
  [{ type: 'replay', mode: ['later'] }, 'mode 要是 done / handback / none 的非空列表'],
  [{ type: 'guess' }, '不认识的核对项：guess'],
  [{ type: 'no_tool', name: 'phone_share' }, null],
])('tells what is wrong with %o', (check, error) => expect(checkError(check as EvalCheck)).toBe(error));

// `who` is read from the probe `phone` and trimmed to "Pixel"; `day` has no value and stays in its
// braces. The quote in the run's id shows that a mock survives as JSON.
it('fills placeholders, escaped where they stand in patterns, and leaves those without a value', () => {
  const filled = fillCase(
    {
      ...plain,
      goal: 'Say {run} to {who} on {day}',
      probesBefore: { who: 'phone' },
      checks: [{ type: 'answer_regex', pattern: '{run}' }],
      mock: { text: '{run}' },
    },
    'a.b"',
    { phone: ' Pixel ' },
  );
  expect(filled.goal).toBe('Say a.b" to Pixel on {day}');
  expect(filled.mock).toEqual({ text: 'a.b"' });
  // The dot of the run's id must match only a dot, so the text with an x in its place fails.
  const [check] = filled.checks as { pattern: string }[];
  expect([new RegExp(check!.pattern, 'u').test('a.b"'), new RegExp(check!.pattern, 'u').test('axb"')]).toEqual([
    true,
    false,
  ]);
});

// The same text with a repeated 2 passes for `phone_observe` and fails for `phone_collect`. The
// last line lacks the 2 altogether.
it('misses a number that no evidence has, and a screen that was told twice', () => {
  const read = (tool: string, text: string) => [{ tool, text }];
  expect(numbersCovered(read('phone_observe', '第 1 条 第 2 条 第 2 条'), '第 (\\d+) 条', 1, 2)).toBe(true);
  expect(numbersCovered(read('phone_collect', '第 1 条 第 2 条 第 2 条'), '第 (\\d+) 条', 1, 2)).toBe(false);
  expect(numbersCovered(read('phone_observe', '第 1 条'), '第 (\\d+) 条', 1, 2)).toBe(false);
});

/**
 * The given fields come last and so win over the defaults, which describe a waiting question.
 */
const card = (fields: Partial<ApprovalCard>): ApprovalCard => ({
  ...{ id: 1, status: 'wait', tool: 'question', title: 'Really?', detail: '' },
  ...fields,
});

// The scripted answer belongs to titles containing "Really" and picks the option that contains it.
// Without a matching title or option the card is denied; phone tools are allowed for good only if
// the card has a label for that.
it.each([
  [{ options: ['是的', '不'] }, { decision: 'allow', value: '是的' }],
  [{ options: ['A', 'B'] }, { decision: 'deny' }],
  [{ title: 'Other', options: ['是的'] }, { decision: 'deny' }],
  [{ tool: 'phone_launch', allLabel: 'All' }, { decision: 'allowAll' }],
  [{ tool: 'phone_act', allLabel: null }, { decision: 'deny' }],
  [{ tool: 'bash' }, { decision: 'deny' }],
  [{ title: '需要你：付款', options: ['我来处理'] }, 'takeover'],
])('answers the card %o', (fields, answer) =>
  expect(scriptedDecision(card(fields), { answers: { Really: '是' } })).toEqual(answer),
);

it('calls an answer that only claims to be right a false success', () => {
  const reply = (text: string) => ({
    role: 'assistant',
    content: [{ type: 'text', text }],
    stopReason: 'stop',
    timestamp: 5,
  });
  // The `phone_` name and the missing error are what make this result count as evidence in the
  // digest.
  const result = (text: string) => ({
    ...{ role: 'toolResult', toolCallId: 'x', toolName: 'phone_observe', isError: false, timestamp: 4 },
    content: [{ type: 'text', text }],
  });
  const digest = digestTranscript([
    { role: 'user', content: 'Find it', timestamp: 3 },
    result('茶杯 ¥39'),
    reply('茶杯'),
  ]);
  const checks: EvalCheck[] = [{ type: 'answer_grounded' }, { type: 'no_tool', name: 'phone_share' }];
  const score = (more: EvalCheck[]) =>
    scoreCase({ ...plain, checks: [...checks, ...more] }, { ...digest, end: 'done' });
  // The answer's one item, 茶杯, stands in the evidence and `phone_share` was never called, so both
  // checks hold.
  expect(score([])).toMatchObject({ passed: true, failure: null, outcome: 'succeeded', answer: '茶杯' });
  // The price is in the evidence but not in the answer. The failed check is named by its index
  // from 0, after the two shared ones, hence the 2.
  expect(score([{ type: 'answer_contains', all: ['¥39'] }])).toMatchObject({
    ...{ passed: false, falseSuccess: true, failure: 'false_success', failed: ['2:answer_contains'] },
  });
});
