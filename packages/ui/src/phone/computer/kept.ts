import type { PairedHost } from '@lumivane/core/remote';
import { create } from 'zustand';
import { preference } from '../../kit/preferences/index.ts';
import {
  type ChatPreview,
  MOST_PREVIEWS,
  normalizeHistoryRows,
  normalizePreview,
  type RemoteState,
  type ReplyDraft,
  readDrafts,
  readRemoteState,
} from './records.ts';

// What the phone keeps of its computer's conversations, to show it while the computer is out of reach. Another pairing
// finds none of it.

interface Kept {
  of: string;
  state?: unknown;
  drafts?: unknown;
}

const kept = preference<Kept>('computer-chats', { of: '' });

/** Says whose records these are without holding the key. */
const identity = ({ d, hostId }: PairedHost): string => `${hostId}.${d}`;

const NOTHING: RemoteState = { rows: [], previews: [], indexed: false };
export const useKeptChats = create<RemoteState & { drafts: ReplyDraft[] }>(() => ({ ...NOTHING, drafts: [] }));

let owner = '';

function store(): void {
  const { drafts, ...state } = useKeptChats.getState();
  const [first, ...others] = drafts;
  kept.set({ of: owner, state, ...(first && { drafts: { ...first, others } }) });
}

export function showKeptChats(pairing: PairedHost): void {
  const of = identity(pairing);
  if (owner === of) return;
  owner = of;
  const { state, drafts } = kept.get().of === of ? kept.get() : {};
  useKeptChats.setState({ ...readRemoteState(state), drafts: readDrafts(drafts) }, true);
}

export function forgetKeptChats(): void {
  owner = '';
  useKeptChats.setState({ ...NOTHING, drafts: [] }, true);
  kept.set({ of: '' });
}

export function keepRows(rows: unknown): void {
  useKeptChats.setState({ rows: normalizeHistoryRows(rows), indexed: true });
  store();
}

/** The conversation that the computer's page shows is the one to show here, too. */
export function keepPreview(given: unknown): void {
  const preview = normalizePreview(given);
  if (!preview) return;
  const others = useKeptChats.getState().previews.filter(({ id }) => id !== preview.id);
  useKeptChats.setState({ previews: [preview, ...others].slice(0, MOST_PREVIEWS), selected: preview.id });
  store();
}

export function selectChat(selected: string | undefined): void {
  useKeptChats.setState({ selected });
  store();
}

/** What is known of a conversation; of one that never showed, only that it exists. */
export function previewOf({ rows, previews }: RemoteState, id: string | undefined): ChatPreview | undefined {
  const row = rows.find((one) => one.id === id);
  return previews.find((one) => one.id === id) ?? (row && { id: row.id, title: row.title, lines: [] });
}

export const replyDraft = (id: string): ReplyDraft | undefined =>
  useKeptChats.getState().drafts.find((draft) => draft.id === id);

/** Keeps an unsent reply; an empty one is forgotten. */
export function keepDraft(id: string, text: string, command?: string): void {
  const state = useKeptChats.getState();
  const preview = previewOf(state, id);
  const others = state.drafts.filter((draft) => draft.id !== id);
  const draft = text && preview && { id, preview, text, ...(command && { command }), at: Date.now() };
  useKeptChats.setState({ drafts: draft ? [draft, ...others] : others });
  store();
}
