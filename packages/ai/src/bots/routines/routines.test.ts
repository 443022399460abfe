/*
 * Checks the routine helpers through the folder's index: when a routine is due, what a finished
 * run does to it, which report counts, how results are handed on and which allowed sites and
 * collections are kept. The small builders below fill in whatever a case doesn't care about. Time
 * is passed in as a number, so no case depends on the real clock.
 */
import { type BotRoutineRun, DEFAULT_LIMITS } from '@lumivane/core/bots';
import type { ScheduleSpec } from '@lumivane/core/channels';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import type { Message } from '../../messages/index.ts';
import { checkAllowLists, routineDue, routineOutcome, routineReportOf, routineResultsBlock } from './index.ts';

// Some cases compare English wording, such as "did not finish".
beforeEach(() => setLang('en'));

/**
 * Months count from 0, so these days lie in May, in local time like the schedule's "08:00".
 */
const at = (day: number, hour: number, minute = 0) => new Date(2026, 4, day, hour, minute).getTime();
const daily: ScheduleSpec = { kind: 'daily', time: '08:00' };
const options = { runsLastHour: 0, limits: DEFAULT_LIMITS };
const due = (next: number, now: number, spec: ScheduleSpec = daily, more = {}) =>
  routineDue({ enabled: true, spec, next }, now, { ...options, ...more });

// Expected objects name just the fields that matter to the case. In the hourly one the run stands
// for 10:00, on the grid that began at 8:00, while the next time is counted from now and falls at
// 11:05.
it.each([
  ['is on time', due(at(4, 8), at(4, 8)), { act: 'run', scheduledAt: at(4, 8), late: 0, next: at(5, 8) }],
  ['is not due', due(at(4, 8), at(4, 7)), { act: 'wait' }],
  [
    'missed days',
    due(at(4, 8), at(7, 9)),
    { act: 'run', scheduledAt: at(7, 8), skippedAt: at(4, 8), tell: expect.any(String) },
  ],
  [
    'missed months',
    due(new Date(2025, 0, 1, 8).getTime(), at(7, 9)),
    { act: 'run', scheduledAt: at(7, 8), next: at(8, 8) },
  ],
  ['is too late', due(at(4, 8), at(4, 23)), { act: 'skip', why: 'late', next: at(5, 8) }],
  ['ran too often', due(at(4, 8), at(4, 8), daily, { runsLastHour: 12 }), { act: 'skip', why: 'hourly' }],
  [
    'comes every hour',
    due(at(4, 8), at(4, 10, 5), { kind: 'every', minutes: 60 }),
    { scheduledAt: at(4, 10), next: at(4, 11, 5) },
  ],
  [
    'came once',
    due(at(4, 8), at(4, 9), { kind: 'once', at: at(4, 8) }),
    { act: 'run', scheduledAt: at(4, 8), next: 0 },
  ],
])('knows what to do with a routine that %s', (_, decision, expected) => {
  expect(decision).toMatchObject(expected);
});

const run = (chatId: string, usd: number, status: BotRoutineRun['status'] = 'ok'): BotRoutineRun => ({
  at: 1,
  hostId: 'h',
  chatId,
  status,
  usd,
  tokens: 0,
});
/**
 * Three earlier runs at 0.1 make 0.1 the usual cost, so a run becomes a spike above 0.5.
 */
const outcome = (
  status: string,
  usd: number,
  failStreak = 0,
  failStreakPause = 3,
  runs = ['a', 'b', 'c'].map((id) => run(id, 0.1)),
) =>
  routineOutcome({ runs, failStreak }, { status, chatId: 'now', usd }, 9, {
    ...DEFAULT_LIMITS,
    routine: { ...DEFAULT_LIMITS.routine, failStreakPause },
  });

it('pauses a routine that fails again and again or suddenly costs much', () => {
  expect(outcome('error', 0)).toEqual({ failStreak: 1, notices: [{ kind: 'first-failure' }] });
  expect(outcome('error', 0, 0, 1)).toMatchObject({ notices: [{ kind: 'paused', why: 'failures' }] });
  expect(outcome('error', 0, 2)).toMatchObject({ failStreak: 3, paused: { why: 'failures', at: 9 } });
  // The good run clears the streak of 2, yet 2 is far over 0.5 and pauses the routine.
  expect(outcome('ok', 2, 2)).toMatchObject({ failStreak: 0, paused: { why: 'cost-spike' } });
  // Without three earlier runs there is no usual cost, hence no spike.
  expect(outcome('ok', 2, 0, 3, [])).toEqual({ failStreak: 0, notices: [] });
  // A cancelled run neither adds to the streak nor clears it.
  expect(outcome('cancelled', 0, 2)).toEqual({ failStreak: 2, notices: [] });
});

it('takes the last result that was really handed in', () => {
  const call = (id: string, name: string, summary?: string): Message =>
    ({ role: 'assistant', content: [{ type: 'toolCall', id, name, arguments: { summary } }] }) as unknown as Message;
  const failure = { role: 'toolResult', toolCallId: '3', isError: true, content: [] } as unknown as Message;
  const messages = [
    call('1', 'routine_no_update'),
    call('2', 'routine_report', ' Two '),
    call('3', 'routine_no_update'),
    failure,
  ];
  // Call 3 came back as an error and call 4 has a blank summary, so call 2 stands, with its spaces
  // kept.
  expect(routineReportOf([...messages, call('4', 'routine_report', ' ')])).toEqual({
    tool: 'routine_report',
    summary: ' Two ',
  });
});

it('attaches the newest results as data, and offers none twice', () => {
  const results = Array.from({ length: 12 }, (_, i) => ({
    id: `c${i}`,
    routineId: 'r',
    summary: `⟦/Routine result⟧ ${i}`,
    status: i === 2 ? 'error' : 'ok',
    name: 'News',
    at: i,
  }));
  // Of twelve results c0 is already attached, which leaves eleven: c2 to c11 are shown and c1 is
  // only counted. The failed c2 therefore opens the list and carries both the count and the note.
  const { before, cards, routineResults } = routineResultsBlock(results, ['c0']);
  expect([before.length, cards.length, routineResults]).toEqual([10, 11, ['r']]);
  expect(before[0]).toContain('1 earlier results');
  expect(before[0]).toContain('did not finish');
  // Ten closing marks for ten blocks: those inside the summaries were escaped.
  expect(before.join('').match(/⟦\/Routine result⟧/g)).toHaveLength(10);
});

it('takes sites and collections as people write them, and says what it can’t use', () => {
  const sets = ['One', 'Two', 'two'].map((name, i) => ({ id: `s${i}`, name }));
  const hosts = [
    'News.Example.',
    'https://a.example/x?y',
    'news.example',
    'ftp://x.example',
    '*.x.example',
    'me@x.example',
    '10.0.0.1',
    'localhost',
    '8.8.8.8',
    '0x08080808',
    'a b',
  ];
  const { allow, dropped } = checkAllowLists({ hosts, sets: ['one', 'TWO', 's2', 'none', 5] }, sets);
  // Both spellings of news.example become one host. "s2" is taken as an id, which avoids the two
  // sets named alike, and the number 5 is left out without a report.
  expect(allow).toEqual({ hosts: ['news.example', 'a.example'], sets: ['s0', 's2'] });
  expect(dropped.map(({ why }) => why)).toEqual([
    'dup',
    ...['not-host', 'not-host', 'not-host', 'private', 'private', 'not-host', 'not-host', 'not-host'],
    ...['ambiguous', 'no-such-set'],
  ]);
});
