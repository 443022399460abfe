import { expect, it, vi } from 'vitest';
import { sessionOf, useChatStore } from '../chat/index.ts';
import { draftOf, recallDraft, setDraftText } from './drafts.ts';

it('does not double what is typed while a new chat looks for an unsent text', async () => {
  const key = 'chats::new';
  useChatStore.setState({ sessions: { [key]: { ...sessionOf(key), loaded: true } } });
  vi.stubGlobal('navigator', { locks: { request: async () => {}, query: async () => ({ held: [] }) } });
  const recalled = recallDraft(key);
  setDraftText(key, 'half a question');
  await recalled;
  expect(draftOf(key).text).toBe('half a question');
});
