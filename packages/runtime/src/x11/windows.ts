import type { X11 } from './connection.ts';

export const request = {
  createWindow: 1,
  destroyWindow: 4,
  reparentWindow: 7,
  mapWindow: 8,
  unmapWindow: 10,
  configureWindow: 12,
  getGeometry: 14,
  queryTree: 15,
  internAtom: 16,
  changeProperty: 18,
  getProperty: 20,
  sendEvent: 25,
  getSelectionOwner: 23,
  queryPointer: 38,
  getInputFocus: 43,
  queryExtension: 98,
};

export const numbers = (...values: number[]): Buffer => Buffer.from(new Uint32Array(values).buffer);

/** Two 16-bit numbers in one. */
export const pair = (first: number, second: number): number => (first & 0xffff) | (second << 16);

const numbersIn = (data: Buffer) => Array.from({ length: data.length / 4 }, (_, at) => data.readUInt32LE(at * 4));

const askByName = (x11: X11, opcode: number, name: string) =>
  x11.ask(opcode, 0, Buffer.concat([numbers(name.length), Buffer.from(name)]));

export const atom = async (x11: X11, name: string): Promise<number> =>
  (await askByName(x11, request.internAtom, name)).readUInt32LE(8);

export const extensionOpcode = async (x11: X11, name: string): Promise<number> =>
  (await askByName(x11, request.queryExtension, name))[9]!;

/** Empty for a window that has gone meanwhile. */
export async function property(x11: X11, window: number, name: string): Promise<Buffer> {
  const question = numbers(window, await atom(x11, name), 0, 0, 4096);
  const answer = await x11.ask(request.getProperty, 0, question).catch(() => Buffer.alloc(32));
  return answer.subarray(32, 32 + answer.readUInt32LE(16) * (answer[1]! / 8));
}

export async function relativesOf(x11: X11, window: number): Promise<{ parent: number; children: number[] }> {
  const answer = await x11.ask(request.queryTree, 0, numbers(window));
  return { parent: answer.readUInt32LE(12), children: numbersIn(answer.subarray(32)) };
}

export async function sizeOf(x11: X11, window: number): Promise<{ width: number; height: number }> {
  const answer = await x11.ask(request.getGeometry, 0, numbers(window));
  return { width: answer.readUInt16LE(16), height: answer.readUInt16LE(18) };
}

/** What a window that frames itself draws around that, as shadows or as edges to hold it by. */
export async function shadowOf(x11: X11, window: number) {
  const [left = 0, right = 0, top = 0, bottom = 0] = numbersIn(await property(x11, window, '_GTK_FRAME_EXTENTS'));
  return { left, right, top, bottom };
}

/** The programs' windows: as the window manager lists them, or without one as they lie on the screen. */
export async function topWindows(x11: X11): Promise<number[]> {
  const listed = numbersIn(await property(x11, x11.root, '_NET_CLIENT_LIST'));
  return listed.length > 0 ? listed : (await relativesOf(x11, x11.root)).children;
}

/** The window whose title ends so. */
export async function findWindow(x11: X11, title: string): Promise<number | undefined> {
  for (const window of await topWindows(x11))
    if (String(await property(x11, window, '_NET_WM_NAME')).endsWith(title)) return window;
  return undefined;
}

export function withdraw(x11: X11, window: number): void {
  x11.tell(request.unmapWindow, 0, numbers(window));
  // Window managers let go of a window only when they are told so as well.
  const [unmapNotify, structureChanges] = [18, 0x180000];
  x11.tell(request.sendEvent, 0, numbers(x11.root, structureChanges, unmapNotify, x11.root, window, 0, 0, 0, 0, 0));
}
