import type { ChangedFile, ContextBreakdown } from '@lumivane/core/channels';
import { create } from 'zustand';
import { routePageRequest } from '../../frame/app/index.ts';

/** What a conversation can ask to be shown beside it. Paths are absolute. */
export interface OpenRequests {
  file: { path: string; line?: number };
  turn: { turn: string; paths: string[] };
  tasks: { task?: string };
  note: { ref: string };
  map: { map: string };
}

/** Tells whether it took the request. */
type Opener<Kind extends keyof OpenRequests> = (sessionKey: string, request: OpenRequests[Kind]) => boolean;

export const useOpeners = create<{ [Kind in keyof OpenRequests]?: Opener<Kind> }>(() => ({}));

/** For a pane beside the conversation. Files and turns that it declines open in a dialog. */
export const registerChatOpener = <Kind extends keyof OpenRequests>(kind: Kind, open: Opener<Kind>): void =>
  useOpeners.setState({ [kind]: open });

export type ThreadDialog = { sessionKey: string } & (
  | { kind: 'file'; path: string }
  | { kind: 'turn'; turn: string; files: ChangedFile[] }
  | { kind: 'context'; describe?: () => Promise<ContextBreakdown> }
);

export const useThreadDialog = create<{ dialog: ThreadDialog | null }>(() => ({ dialog: null }));

export const showThreadDialog = (dialog: ThreadDialog | null): void => useThreadDialog.setState({ dialog });

export function openChatFile(sessionKey: string, path: string, line?: number): void {
  if (!useOpeners.getState().file?.(sessionKey, { path, line })) showThreadDialog({ kind: 'file', sessionKey, path });
}

/** Without an address, the page that the conversation works on. False where there is no built-in browser. */
export const openChatBrowser = (sessionKey: string, url?: string): boolean =>
  routePageRequest({ kind: 'browser', target: url, conversation: sessionKey });

export function openChatUrl(sessionKey: string, url: string): void {
  if (!openChatBrowser(sessionKey, url)) window.open(url, '_blank', 'noopener');
}

/** For an agent that shows a map. False where the conversation has no pane beside it. */
export const openChatMap = (sessionKey: string, map: string): boolean =>
  useOpeners.getState().map?.(sessionKey, { map }) ?? false;

/** `describe` asks whoever else knows what the next request carries. */
export const openContextInspector = (sessionKey: string, describe?: () => Promise<ContextBreakdown>): void =>
  showThreadDialog({ kind: 'context', sessionKey, ...(describe && { describe }) });
