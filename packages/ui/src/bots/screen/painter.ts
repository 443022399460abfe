/*
 * Decodes JPEG frames and draws them on a canvas in order of their time. `paint` starts a decode
 * or, while one runs, keeps the frame in `pending`, where a newer one replaces it; `draw` takes up
 * that frame when it is done. Slow decoding therefore skips frames instead of piling them up.
 */
import type { BotFrame } from '@lumivane/core/bots';

interface Decoded {
  image: CanvasImageSource;
  width: number;
  height: number;
  close(): void;
}

/**
 * Rejects if the bytes are no picture. Whoever gets the result must call `close`, which frees the
 * bitmap.
 */
export async function decodeFrame({ jpeg }: BotFrame): Promise<Decoded> {
  const blob = new Blob([jpeg as Uint8Array<ArrayBuffer>], { type: 'image/jpeg' });
  if ('createImageBitmap' in globalThis) {
    const image = await createImageBitmap(blob);
    return { image, width: image.width, height: image.height, close: () => image.close() };
  }
  const url = URL.createObjectURL(blob);
  const image = new Image();
  image.src = url;
  try {
    await image.decode();
  } finally {
    URL.revokeObjectURL(url);
  }
  return { image, width: image.naturalWidth, height: image.naturalHeight, close() {} };
}

export interface FramePainter {
  (frame: BotFrame): void;
  stop(): void;
}

/** Draws a screen's frames, one at a time. Of those that come meanwhile only the newest is drawn. */
export function framePainter(
  canvas: HTMLCanvasElement,
  onDrawn: (frame: BotFrame) => void,
  decode = decodeFrame,
): FramePainter {
  let drawn: BotFrame | undefined;
  let pending: BotFrame | undefined;
  let isDecoding = false;
  let isStopped = false;
  // With a frame from 9 drawn, one from 8 is stale, but a different frame with the same time may
  // still be drawn.
  const isStale = (frame: BotFrame) => isStopped || frame === drawn || frame.at < (drawn?.at ?? 0);

  async function draw(frame: BotFrame): Promise<void> {
    isDecoding = true;
    try {
      const { image, width, height, close } = await decode(frame);
      // Asked again after the wait, since the painter may have been stopped during the decode.
      if (!isStale(frame)) {
        // Setting a canvas's size clears it, even to the same value, so this happens only on a
        // real change.
        if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
        canvas.getContext('2d')?.drawImage(image, 0, 0);
        drawn = frame;
        onDrawn(frame);
      }
      close();
    } catch {
      // The former picture stays.
    }
    isDecoding = false;
    // Emptied before `paint` is called, so the waiting frame is checked afresh and isn't drawn
    // twice.
    const next = pending;
    pending = undefined;
    if (next) paint(next);
  }

  function paint(frame: BotFrame): void {
    if (isStale(frame)) return;
    if (!isDecoding) void draw(frame);
    else if (frame.at >= (pending?.at ?? 0)) pending = frame;
  }

  return Object.assign(paint, {
    stop() {
      isStopped = true;
      pending = undefined;
    },
  });
}
