/*
 * Feeds followTurn growing or rewritten snapshots of a turn and compares the exact text each call
 * adds.
 */
import { expect, it } from 'vitest';
import type { ChatMessage } from '../chat/index.ts';
import { followTurn } from './progress.ts';

it('tells each thing once, and goes on from the last shared line when a request is sent again', () => {
  const news = followTurn((name) => name.toUpperCase());
  const tools = [{ id: 'a', name: 'bash', status: 'run' as const, detail: 'ls\n-l' }];
  // States four and five are prefixes of the third, so they add nothing. The sixth departs inside
  // `Tw`, so output resumes after the shared `One` line, with `Three` on a fresh line.
  const states: Partial<ChatMessage>[] = [
    { text: 'Look' },
    { text: 'Looking.', tools },
    { text: 'Looking.\nOne\nTw', tools },
    { text: 'Looking.', tools },
    { text: 'Looking.\nOne', tools },
    { text: 'Looking.\nOne\nThree', tools },
  ];
  const said = states.map((state) => news([{ role: 'assistant', text: '', tools: [], ...state }]));
  expect(said).toEqual(['Look', 'ing.\n· BASH ls -l\n', '\nOne\nTw', '', '', '\nThree']);
});

it('tells of what the user has interjected, but not of the task itself', () => {
  const news = followTurn(String);
  const message = (role: 'user' | 'assistant', text: string): ChatMessage => ({ role, text, tools: [] });
  // The task sits at index 0, which is skipped; the interjection's line break becomes a space.
  const turn = [message('user', 'Task'), message('assistant', 'Yes'), message('user', 'And\nthis')];
  expect(news(turn)).toBe('Yes\n› And this\n');
});
