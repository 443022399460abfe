/*
 * Pins down which proposal arguments are refused, how accepted ones are tidied, and what text goes
 * back to the model. Small builders hold valid arguments, and each refusal case overrides just the
 * part under test, so a failure points at one rule. Refusals are matched by fragments of their
 * English message, the rest by returned values.
 */
import { type BotCard, DEFAULT_LIMITS } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import {
  checkBotUpdate,
  checkComputerAsk,
  checkQuestions,
  checkRoutineProposal,
  checkSkillProposal,
  proposalAnswerText,
  secretFillNote,
} from './index.ts';

// The messages are worded in the current language, and the patterns below match the English ones.
beforeEach(() => setLang('en'));

/**
 * Has no label, which the update check reads as an empty one.
 */
const bot = { name: 'Ada', instructions: 'Help', avatar: { shape: 'leaf', color: 'red' } } as BotCard;
const question = (more = {}) => ({ question: 'Tea?', options: ['yes', 'no'], ...more });
/**
 * Overrides are spread last, so they win over the valid defaults; now is 0, so schedules are
 * judged from a fixed moment.
 */
const routine = (more = {}) =>
  checkRoutineProposal(
    { name: 'News', prompt: 'Read', when: { kind: 'daily', time: '08:00' }, ...more },
    { botId: 'b_one', now: 0, limits: DEFAULT_LIMITS, sets: [] },
  );
const skill = (more = {}, existing?: { source: string; body: string }) =>
  checkSkillProposal({ name: 'My skill', description: 'd', body: 'b', ...more }, existing);

// Each check is wrapped in a function, so that it throws inside the expectation and not while the
// table is built.
it.each<[string, () => unknown, RegExp]>([
  ['no questions', () => checkQuestions({ questions: [] }), /1–4/],
  ['a blank question', () => checkQuestions({ questions: [question({ question: ' ' })] }), /Question 1 must/],
  [
    'equal options',
    () => checkQuestions({ questions: [question(), question({ options: ['a', ' a'] })] }),
    /Question 2 needs/,
  ],
  ['an unknown field', () => checkBotUpdate({ field: 'rights', value: 'all' }, bot), /field must be/],
  ['the name it has', () => checkBotUpdate({ field: 'name', value: ' Ada ' }, bot), /same as now/],
  ['the avatar it has', () => checkBotUpdate({ field: 'avatar', value: 'leaf  red' }, bot), /same as now/],
  ['an unknown avatar', () => checkBotUpdate({ field: 'avatar', value: 'red leaf' }, bot), /shape color/],
  [
    'a schedule that never comes',
    () => routine({ when: { kind: 'every', minutes: 10 } }),
    /Too often: at most once every 15/,
  ],
  ['a private site', () => routine({ sites: ['localhost'] }), /These cannot be used: 「localhost」a private address/],
  ['an unknown reason', () => checkComputerAsk({ why: 'fun', task: 'x' }, { id: 's' }), /why must be/],
  ['a skill’s path', () => skill({ name: '../x' }), /without slashes/],
  ['somebody else’s skill', () => skill({}, { source: 'home', body: 'x' }), /outside the library/],
  ['the skill as it is', () => skill({}, { source: 'library', body: ' b\n' }), /same as now/],
])('refuses %s', (_, check, reason) => {
  expect(check).toThrow(reason);
});

it('turns good arguments into what the owner is asked', () => {
  // The string 'true' is not the boolean, so multi is left out of the step.
  expect(checkQuestions({ questions: [question({ multi: 'true' })] })).toEqual([
    { text: 'Tea?', options: ['yes', 'no'], own: true },
  ]);
  // The second site differs only in case; a duplicate is dropped without a refusal.
  expect(routine({ sites: ['a.example', 'A.example'] }).draft.allow).toEqual({ hosts: ['a.example'], sets: [] });
  expect(skill({}, { source: 'library', body: 'old ' })).toMatchObject({ name: 'My-skill', before: 'old' });
});

it('tells the model what the owner answered, and nothing of a secret', () => {
  const steps = checkQuestions({ questions: [question({ multi: true }), question({ question: 'Milk?' })] });
  const card = { kind: 'question', id: 'c', status: 'answered', steps } as const;
  // 'yes' is an option and comes first although it was given second; 'later' is quoted as the
  // owner's own words, and blanks vanish.
  expect(proposalAnswerText(card, { choice: 'answer', answers: [['later', 'yes', ' '], ['']] })).toBe(
    'Your owner answered:\n- Tea? → yes; your owner wrote: "later"\n- Milk? → (no answer)',
  );
  expect(proposalAnswerText(card, { choice: 'skip' })).toBe('Your owner did not answer the question.');
  expect(secretFillNote('filled', { ref: 3, submit: true })).toContain(
    'box [3] (you cannot see what) and pressed Enter',
  );
  // A fraction can't number a box, so the note falls back to a general wording.
  expect(secretFillNote('filled', { ref: 2.5 })).toContain('that box');
});
