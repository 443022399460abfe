import { expect, it, vi } from 'vitest';
import { sessionOf, useChatStore } from '../chat/index.ts';
import { draftOf, recallDraft, returnDraft, setDraftText } from './drafts.ts';

it('does not double what is typed while a new chat looks for an unsent text', async () => {
  const key = 'chats::new';
  useChatStore.setState({ sessions: { [key]: { ...sessionOf(key), loaded: true } } });
  vi.stubGlobal('navigator', { locks: { request: async () => {}, query: async () => ({ held: [] }) } });
  const recalled = recallDraft(key);
  setDraftText(key, 'half a question');
  await recalled;
  expect(draftOf(key).text).toBe('half a question');
});

it('takes a text over from another window under the id by which it is one message, sent from either', async () => {
  const key = 'chats::shared';
  await recallDraft(key);
  setDraftText(key, 'one draft');
  const stored = localStorage.getItem(`kq:draft:${key}`);
  expect(JSON.parse(stored!)).toMatchObject({ text: 'one draft', id: draftOf(key).id });
  const theirs = JSON.stringify({ text: 'one draft, changed', id: 'theirs' });
  window.dispatchEvent(new StorageEvent('storage', { key: `kq:draft:${key}`, oldValue: stored, newValue: theirs }));
  expect(draftOf(key)).toMatchObject({ text: 'one draft, changed', id: 'theirs' });
  setDraftText(key, 'one draft, changed again');
  expect(draftOf(key).id).not.toBe('theirs');
});

it('puts a message back beside one that another window has put back at the same moment', () => {
  const key = 'chats::both';
  localStorage.setItem(`kq:draft:${key}`, JSON.stringify({ text: 'theirs' }));
  returnDraft(key, { text: 'ours', attachments: [] });
  expect(draftOf(key).text).toBe('ours\n\ntheirs');
});
