/*
 * Keeps a device connected to the bots of another computer: it sends requests and input there, and
 * passes events, connection states and screen frames on to listeners. What arrives goes through
 * hear or show, which sort it into sessions, requests to this device, events, answers and frames.
 * When the host lets the device in, begin starts the session, restores interests and delivers what
 * is still unanswered, before the state turns online. The state is shared by all parts and changes
 * only through change.
 */
import { type BotFrame, type BotId, type HostEvent, type InputEvent, parseScreenFrame } from '@lumivane/core/bots';
import type { LinkState } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { botSealing } from '@lumivane/core/remote';
import { createInterests } from './interests.ts';
import { createLine, type LineOptions, textOf } from './line.ts';
import { ANSWERS_LAST_MS, type DeviceAnswer, type DeviceOffer, readFrame, type Session } from './protocol.ts';
import { createRequests, failure } from './requests.ts';

export interface BotClientOptions extends LineOptions {
  /** The pairing key; without it nothing can be typed for a bot. */
  key?: string;
  /** What lets the host operate this device. */
  device?: { offer: DeviceOffer; handle(command: string, args: unknown): unknown };
}

/** The line to the bots of another computer. It finds the computer again by itself, and asks nothing twice. */
export function createBotClient(options: BotClientOptions) {
  const { base64, log, key, device } = options;
  const events = new Set<(event: HostEvent) => void>();
  const states = new Set<(state: LinkState) => void>();
  const frames = new Set<(frame: BotFrame) => void>();
  const sealing = key ? botSealing(key) : undefined;
  let state: LinkState = { online: false, connecting: true, revoked: false, error: null, reset: 0 };
  let session: Session | undefined;
  let closed = false;
  // Numbers the sealed input within a session, and starts again at 0 with the next one.
  let typed = 0;

  function tell<Value>(listeners: Set<(value: Value) => void>, value: Value, tag: string): void {
    // Goes through a copy, so a listener may add or remove others meanwhile. One that throws is
    // logged and doesn't keep the rest from being told.
    for (const listener of [...listeners])
      try {
        listener(value);
      } catch (error) {
        log(tag, textOf(error));
      }
  }

  function change(patch: Partial<LinkState>): void {
    // Replaced and never altered in place, so a state that a listener has kept stays as it was.
    state = { ...state, ...patch };
    tell(states, state, 'bot-client state');
  }

  // These callbacks use requests and interests, which are declared below, so nothing may be heard
  // before both exist. The line is therefore woken only at the end.
  const line = createLine(options, {
    heard: (data) => (typeof data === 'string' ? hear(data) : show(data)),
    lost(error) {
      requests.dropOwn();
      // The error enters the state before losePatience is called, because the reason given to
      // createRequests is read from state.error.
      change({ online: false, connecting: true, error });
      requests.losePatience();
    },
    revoked() {
      change({ online: false, connecting: false, revoked: true });
      requests.revoke();
    },
  });
  const requests = createRequests(line, () => state.error ?? 'unreachable');
  // Raising the number changes the state, which is how listeners learn of a reset.
  const interests = createInterests({ ask: requests.ask, reset: () => change({ reset: state.reset + 1 }), log });

  function show(data: ArrayBuffer | ArrayBufferView) {
    const frame = parseScreenFrame(data);
    // Binary data that is no screen frame is read as text and handled like any other message.
    if (!frame) {
      // A view may cover only part of its buffer, so its offset and length are kept; otherwise
      // neighbouring bytes would be decoded too.
      const view = ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : data;
      return hear(new TextDecoder().decode(new Uint8Array(view)));
    }
    tell(frames, frame, 'bot-client frame');
    // Confirmed after the listeners have been called, and also when one of them threw, since tell
    // catches that.
    line.send({ fa: { b: frame.botId, n: frame.n } });
  }

  // Anything that isn't a record is dropped. The kinds are tried in turn, and what is neither a
  // session, a request to this device nor an event is taken as the answer to a request.
  function hear(text: string) {
    const frame = readFrame(text, base64);
    if (!isRecord(frame)) return;
    if (isRecord(frame.authed)) return begin(frame.authed as unknown as Session);
    if (isRecord(frame.dq)) return void operate(frame.dq);
    if (!isRecord(frame.ev)) return requests.answer(String(frame.id), frame.r);
    const event = frame.ev as unknown as HostEvent;
    // The sequence number is noted first, so it counts even if a listener fails.
    interests.noteEvent(event.seq);
    tell(events, event, 'bot-client event');
  }

  /** Does on this device what the host asks of it. */
  async function operate({ id, c, a }: Record<string, unknown>): Promise<void> {
    // Taken before waiting for the device, so it belongs to the moment of the request, even if the
    // line changes meanwhile.
    const reply = line.replier();
    let answer: DeviceAnswer;
    try {
      // Thrown inside the try, so a device that offers nothing still sends a refusal and the host
      // isn't left waiting.
      if (!device) throw new Error('not offered');
      answer = { id: String(id), ok: true, r: await device.handle(String(c), a) };
    } catch (error) {
      answer = { id: String(id), ok: false, e: error instanceof Error ? error.message : String(error) };
    }
    reply({ dr: answer });
  }

  /** The host has let this device in. */
  function begin(next: Session): void {
    // After a longer break the host may have dropped its answers, as if it had been started anew.
    const remembers = session?.boot === next.boot && Date.now() - line.heardAt() < ANSWERS_LAST_MS / 2;
    // Must be read before session is overwritten, as must the boot compared above. Only a later
    // session has interests to restore.
    const isReturn = session !== undefined;
    session = next;
    typed = 0;
    line.accept();
    // Collected before anything is sent, with word on whether the host may still know its earlier
    // answers. The same list goes to restore and is then delivered one by one.
    const open = requests.unanswered(remembers);
    if (device) line.send({ dv: device.offer });
    if (isReturn) interests.restore(open);
    for (const request of open) requests.deliver(request);
    change({ online: true, connecting: false, error: null });
  }

  // Called first in rpc and secret. As both are async, the error reaches the caller as a
  // rejection.
  function usable(): void {
    if (closed) throw failure('offline', 'closed');
    if (state.revoked) throw failure('revoked');
  }

  function listen<Value>(listeners: Set<(value: Value) => void>, listener: (value: Value) => void): () => void {
    listeners.add(listener);
    // Returns the function that ends the listening; calling it again does no harm.
    return () => void listeners.delete(listener);
  }

  line.wake();
  return {
    /** Rejects with the error's code, a colon, a blank and its message; with `unsure` when it may have been done. */
    async rpc(method: string, params?: unknown): Promise<unknown> {
      usable();
      // A secret in plain form is refused here, so it can't leave unsealed by this way. It has to
      // go through secret.
      if (method === 'cards.secret' && isRecord(params) && 'value' in params) throw failure('invalid');
      // Noted before the request is sent, while the answer is noted only if one came; a failed
      // request skips that step.
      interests.noteRequest(method, params);
      const answer = await requests.ask(method, params);
      interests.noteAnswer(method, answer);
      return answer;
    },
    /** Fills in what a bot asks for, readable only by its host. */
    async secret(botId: BotId, cardId: string, value: string, submit?: boolean): Promise<unknown> {
      usable();
      // Without a pairing key there is nothing to seal with, so the value is refused instead of
      // being sent openly. An empty value is refused too.
      if (!sealing || typeof value !== 'string' || !value) throw failure('invalid');
      const sealed = sealing.sealSecret(botId, cardId, value);
      return requests.ask('cards.secret', { cardId, sealed, ...(submit === true && { submit }) });
    },
    /** Never repeated: a repeat would be a second click. */
    input(botId: BotId, input: readonly InputEvent[]) {
      // Input isn't kept for later: without a ready line and a session it is dropped.
      if (!line.isReady() || !session || !Array.isArray(input) || input.length === 0) return;
      // Only a batch of nothing but mouse events goes unsealed. A single other event in it makes
      // the whole batch go sealed, or be dropped without a key.
      if (input.every(({ t }) => t === 'mouse')) return void line.send({ in: { b: botId, e: input } });
      if (!sealing) return log('bot-client input', 'no key, keyboard input dropped');
      line.send({ in: { b: botId, x: sealing.sealInput(session.session, typed++, botId, input) } });
    },
    on: (listener: (event: HostEvent) => void) => listen(events, listener),
    onState: (listener: (state: LinkState) => void) => listen(states, listener),
    onFrame: (listener: (frame: BotFrame) => void) => listen(frames, listener),
    state: (): LinkState => state,
    /** Tries at once instead of later. */
    wake: line.wake,
    close(): void {
      if (closed) return;
      // Set before the line ends, so a request made from then on is refused. A second close does
      // nothing.
      closed = true;
      line.end();
      requests.close();
    },
  };
}

export type BotClient = ReturnType<typeof createBotClient>;
