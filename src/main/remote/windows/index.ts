import { hostname } from 'node:os';
import { isRecord } from '@lumivane/core/formats';
import {
  type CallFrame,
  type HeldFrame,
  type HostCapabilities,
  openFrame,
  type PartFrame,
} from '@lumivane/core/remote';
import type { AppWindow } from '@lumivane/runtime';
import type { WebSocket } from 'ws';
import type { BytesApart, PageAbout } from '../door/index.ts';
import { type Device, type Devices, rightsOfDevice } from '../settings/index.ts';
import type { AnswerCall } from './calls.ts';
import { createVirtualWindow, type VirtualWindow } from './virtual-window.ts';

export { type AuditRecord, type CallPorts, createCalls, type GateVerdict } from './calls.ts';

const BEAT_MS = 15_000;
/** The close code of a page that was left or loaded anew, unlike that of a line that broke. */
const PAGE_LEFT = 1001;

export interface PhoneWindowPorts {
  devices: Devices;
  answer: AnswerCall;
  capabilities: HostCapabilities;
  library(): string;
  isKept(window: AppWindow): boolean;
  /** A phone came, left or lost its connection. */
  changed(): void;
  /** A new page counts among the windows from now on. */
  opened(window: AppWindow): void;
}

function bytesOf(base64: string): Uint8Array {
  const { buffer, byteOffset, length } = Buffer.from(base64, 'base64');
  return new Uint8Array(buffer, byteOffset, length);
}

const isCall = (frame: unknown): frame is CallFrame =>
  isRecord(frame) && typeof frame.id === 'number' && typeof frame.ch === 'string';

const isPart = (frame: unknown): frame is PartFrame =>
  isRecord(frame) &&
  [frame.part, frame.at, frame.of].every((each) => Number.isSafeInteger(each) && Number(each) >= 0) &&
  typeof frame.text === 'string';

/** The pages of paired devices, each a window to the rest of the main process. */
export function createPhoneWindows(ports: PhoneWindowPorts) {
  const byKey = new Map<string, VirtualWindow>();
  let count = 0;

  function open(key: string, device: string, { cid, apart, lang }: PageAbout): VirtualWindow {
    const made = createVirtualWindow(--count, device, cid, {
      apart,
      lang,
      isKept: ports.isKept,
      changed: ports.changed,
      closed: () => void byKey.delete(key),
    });
    byKey.set(key, made);
    return made;
  }

  async function call(virtual: VirtualWindow, frame: CallFrame): Promise<void> {
    // Its answer is on the way already, or went out again with the frames that the page had missed.
    if (virtual.seen(frame.id)) return;
    const device = ports.devices.find(virtual.device);
    if (!device) return virtual.close();
    ports.devices.renew(device.id);
    const { window } = virtual;
    virtual.post(await ports.answer({ page: window.id, load: 1, window }, device, frame), frame.ch);
  }

  function hear(virtual: VirtualWindow, socket: WebSocket, text: string): void {
    const frame = openFrame(text, bytesOf);
    if (isPart(frame)) {
      const { held, whole } = virtual.join(frame);
      socket.send(JSON.stringify({ part: frame.part, held } satisfies HeldFrame));
      if (whole !== undefined) hear(virtual, socket, whole);
      return;
    }
    if (isRecord(frame) && typeof frame.ack === 'number') virtual.ack(frame.ack);
    else if (isCall(frame)) call(virtual, frame).catch((error) => console.error('[remote]', error));
  }

  /** Ends a connection whose phone is locked or gone, which nobody else would notice for long. */
  function watch(socket: WebSocket): void {
    let alive = true;
    // On a slow line a pong waits behind what the phone was sending.
    for (const sign of ['pong', 'message'])
      socket.on(sign, () => {
        alive = true;
      });
    const beat = setInterval(() => {
      if (!alive) return socket.terminate();
      alive = false;
      socket.ping();
    }, BEAT_MS);
    socket.on('close', () => clearInterval(beat));
  }

  return {
    onSocket(socket: WebSocket, device: Device, page: PageAbout): void {
      const key = `${device.id}:${page.cid}`;
      const known = byKey.get(key);
      const virtual = known ?? open(key, device.id, page);
      const about = { os: process.platform, host: hostname(), device: device.id, resumed: !!known };
      const { capabilities, library } = ports;
      const hello = { ...about, library: library(), ...rightsOfDevice(device), capabilities };
      socket.send(JSON.stringify({ hello }));
      socket.on('message', (data) => hear(virtual, socket, String(data)));
      socket.on('error', () => socket.terminate());
      // Its running turns then speak to all windows, the same phone's next page among them.
      socket.on('close', (code) => (code === PAGE_LEFT ? virtual.close() : virtual.detach(socket)));
      watch(socket);
      virtual.attach(socket, known ? page.last : 0);
      if (!known) ports.opened(virtual.window);
      ports.changed();
    },
    all: (): AppWindow[] => [...byKey.values()].map(({ window }) => window),
    ofPage: (page: number): VirtualWindow | undefined => [...byKey.values()].find(({ window }) => window.id === page),
    ofDevice: (id: string): VirtualWindow[] => [...byKey.values()].filter(({ device }) => device === id),
    /** Bytes that a page still has to fetch. */
    bytesApart(name: string): BytesApart | undefined {
      for (const virtual of byKey.values()) {
        const found = virtual.bytesApart(name);
        if (found) return found;
      }
      return undefined;
    },
    closeAll(): void {
      for (const virtual of byKey.values()) virtual.close();
    },
  };
}

export type PhoneWindows = ReturnType<typeof createPhoneWindows>;
