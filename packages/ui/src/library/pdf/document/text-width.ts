type Context = OffscreenCanvasRenderingContext2D | CanvasRenderingContext2D;

const SIZE = 100;

function newContext(): Context | null {
  const context =
    typeof OffscreenCanvas === 'undefined'
      ? document.createElement('canvas').getContext('2d')
      : new OffscreenCanvas(1, 1).getContext('2d');
  // Else a Chinese interface would measure in Chinese fonts, whose Latin letters are wider.
  return context && Object.assign(context, { lang: '' });
}

let measuring: Context | null | undefined;
const known = new Map<string, number>();
const MOST_KNOWN = 20_000;

/** How wide a text is in a font of one pixel; 0 where nothing can be measured. */
export function textWidth(family: string, text: string): number {
  const key = `${family}\n${text}`;
  const found = known.get(key);
  if (found !== undefined) return found;
  measuring ??= newContext();
  if (!measuring) return 0;
  measuring.font = `${SIZE}px ${family}`;
  const width = measuring.measureText(text).width / SIZE;
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(key, width);
  return width;
}
