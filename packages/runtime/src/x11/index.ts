import { connectX11, type X11 } from './connection.ts';

const numbers = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer);
const request = { mapWindow: 8, unmapWindow: 10, internAtom: 16, getProperty: 20, sendEvent: 25, getInputFocus: 43 };

async function atom(x11: X11, name: string): Promise<number> {
  const size = Buffer.alloc(4);
  size.writeUInt16LE(name.length);
  return (await x11.ask(request.internAtom, 0, Buffer.concat([size, Buffer.from(name)]))).readUInt32LE(8);
}

async function property(x11: X11, window: number, name: string): Promise<Buffer> {
  const answer = await x11.ask(request.getProperty, 0, numbers(window, await atom(x11, name), 0, 0, 4096));
  return answer.subarray(32, 32 + answer.readUInt32LE(16) * (answer[1]! / 8));
}

/** The window that the desktop lists under this title. */
async function findWindow(x11: X11, title: string): Promise<number | undefined> {
  const list = await property(x11, x11.root, '_NET_CLIENT_LIST');
  for (let at = 0; at < list.length; at += 4) {
    const window = list.readUInt32LE(at);
    const name = await property(x11, window, '_NET_WM_NAME').catch(() => '');
    if (name.toString() === title) return window;
  }
  return undefined;
}

async function withX11<T>(work: (x11: X11) => Promise<T>): Promise<T> {
  const x11 = await connectX11();
  try {
    const result = await work(x11);
    // Its answer means that everything before it has been carried out.
    await x11.ask(request.getInputFocus, 0, Buffer.alloc(0));
    return result;
  } finally {
    x11.end();
  }
}

/** Takes the window with this title off the desktop and its lists; gives its number, by which it comes back. */
export function withdrawWindow(title: string): Promise<number | undefined> {
  return withX11(async (x11) => {
    const window = await findWindow(x11, title);
    if (window === undefined) return undefined;
    x11.tell(request.unmapWindow, 0, numbers(window));
    // Window managers let go of a window only when they are told so as well.
    const event = Buffer.alloc(32);
    event[0] = 18;
    event.writeUInt32LE(x11.root, 4);
    event.writeUInt32LE(window, 8);
    const structureChanges = 0x180000;
    x11.tell(request.sendEvent, 0, Buffer.concat([numbers(x11.root, structureChanges), event]));
    return window;
  });
}

export const returnWindow = (window: number): Promise<void> =>
  withX11(async (x11) => x11.tell(request.mapWindow, 0, numbers(window)));
