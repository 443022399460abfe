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

/** How wide a text is in a font of one pixel; 0 where nothing can be measured. */
export function textWidth(family: string, text: string): number {
  measuring ??= newContext();
  if (!measuring) return 0;
  measuring.font = `${SIZE}px ${family}`;
  return measuring.measureText(text).width / SIZE;
}
