// These run in the computer's page, inside the phone app's web pane. Each is sent there as its own text, so it must use
// nothing from outside itself. Another page that the pane may have come to ignores them.

interface ComputerPage {
  JXBridge?: { post(text: string): void };
  __jxSigned?: (id: number, answer: unknown) => void;
  __remoteHistoryIntent?: number;
  __selectRemoteHistoryChat?: (id: string) => unknown;
  __openVibe?: (key: string) => unknown;
  __acceptRemoteDraft?: (id: string, text: string, command: string | null) => unknown;
}

function answerSigning(origin: string, id: number, answer: unknown): void {
  if (location.origin === origin) (globalThis as ComputerPage).__jxSigned?.(id, answer);
}

function openChat(origin: string, id: string, seq: number): void {
  const page = globalThis as ComputerPage;
  if (location.origin !== origin) return;
  // The number lives on the page, not in this run, so a later pick overwrites it and the earlier
  // run falls silent at its next isCurrent check.
  page.__remoteHistoryIntent = seq;
  const isCurrent = () => page.__remoteHistoryIntent === seq;
  // A missing or unreadable entry throws inside and counts as no open conversation.
  const active = () => {
    try {
      return JSON.parse(localStorage.getItem('kq:vibe-last') ?? '').chatId;
    } catch {
      return undefined;
    }
  };
  const report = (opened: boolean) => {
    if (!isCurrent()) return;
    page.JXBridge?.post(JSON.stringify({ type: 'remote-selected', id, seq, opened, active: active() }));
  };
  const select = page.__selectRemoteHistoryChat;
  // Ends a second before the app's own 15-second limit in connection.ts, so the page's answer can
  // still arrive first.
  const end = Date.now() + 14_000;
  const look = () => {
    if (!isCurrent()) return;
    if (active() === id) report(true);
    else if (Date.now() > end) report(false);
    else setTimeout(look, 150);
  };
  // Calling select from within a promise turns even a synchronous throw into a report of failure.
  // The other way in gives no word of when the conversation is open, so look polls the stored id
  // every 150 ms.
  if (select)
    Promise.resolve(id)
      .then(select)
      .then(
        (opened) => report(opened === true),
        () => report(false),
      );
  else if (page.__openVibe?.(`.vibe::${id}`)) look();
  else report(false);
}

function acceptDraft(origin: string, id: string, text: string, command: string | null): number {
  if (location.origin !== origin) return 0;
  try {
    // The app compares Number(answer) with 1. A page without this function gives 0, and the app
    // then keeps the draft.
    return (globalThis as ComputerPage).__acceptRemoteDraft?.(id, text, command) === true ? 1 : 0;
  } catch {
    return 0;
  }
}

const call =
  <Args extends unknown[]>(script: (origin: string, ...args: Args) => unknown) =>
  (url: string, ...args: Args): string =>
    `(${script})(${[new URL(url).origin, ...args].map((arg) => JSON.stringify(arg)).join()})`;

export const signingScript = call(answerSigning);
export const openChatScript = call(openChat);
export const acceptDraftScript = call(acceptDraft);
