import { create } from 'zustand';
import { choiceOf } from './catalogue.ts';
import { registerFont } from './font-files.ts';
import { cardFonts } from './settings.ts';
import { cardFontStack } from './stack.ts';
import './card-fonts.css';

/** Rises whenever the text of cards may have got another size. */
export const useCardLook = create<number>(() => 0);

const lookChanged = () => useCardLook.setState((count) => count + 1);

async function registerFonts(ids: string[]): Promise<void> {
  if ((await Promise.all(ids.map(registerFont))).includes(true)) lookChanged();
}

/** Gives the page the chosen fonts and size as variables, which is all that the views of cards know of them. */
export function applyCardFonts(): void {
  const { selection, size } = cardFonts.get();
  const { style } = document.documentElement;
  const letters = (['ja', 'ko'] as const).flatMap((script) => choiceOf(script, selection[script]).letters ?? []);
  if (letters.length > 0) style.setProperty('--card-letters', letters.join(', '));
  else style.removeProperty('--card-letters');
  const downloaded = new Set<string>();
  for (const first of [undefined, 'zh', 'ja', 'ko'] as const) {
    const { css, titleCss, dl } = cardFontStack(selection, first);
    const suffix = first ? `-${first}` : '';
    style.setProperty(`--card-font${suffix}`, css);
    style.setProperty(`--card-title-font${suffix}`, titleCss);
    for (const id of dl) downloaded.add(id);
    if (first) continue;
    const named = css.replace(/system-ui|-apple-system|BlinkMacSystemFont/g, "'Helvetica Neue'");
    style.setProperty('--card-font-ink', navigator.userAgent.includes('Chrome/') ? named : css);
  }
  for (const name of ['--card-size', '--card-size-base']) style.setProperty(name, `${size}px`);
  lookChanged();
  if (downloaded.size > 0) void registerFonts([...downloaded]);
}

/** Applies the fonts now and after every change, in whichever window. Gives the function that ends it. */
export function installCardFonts(): () => void {
  applyCardFonts();
  return cardFonts.subscribe(applyCardFonts);
}
