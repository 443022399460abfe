import { windowSystem } from '../browser/index.ts';
import { connectX11, type X11 } from './connection.ts';
import { findWindow, numbers, request, withdraw } from './windows.ts';

export { connectX11 } from './connection.ts';
export * from './windows.ts';

/** Only X11 lets a program move another's window. */
export const onX11 = (): boolean => process.platform === 'linux' && windowSystem() === 'x11';

export async function withX11<T>(work: (x11: X11) => Promise<T>): Promise<T> {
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
    withdraw(x11, window);
    return window;
  });
}

export const returnWindow = (window: number): Promise<void> =>
  withX11(async (x11) => x11.tell(request.mapWindow, 0, numbers(window)));

/** Where the mouse stands on the whole desktop. */
export const pointerPlace = (): Promise<{ x: number; y: number }> =>
  withX11(async (x11) => {
    const answer = await x11.ask(request.queryPointer, 0, numbers(x11.root));
    return { x: answer.readInt16LE(16), y: answer.readInt16LE(18) };
  });
