/*
 * Runs in every frame of the built-in browser, in a world that the page's own scripts can't reach. It is built by
 * itself, and must stay small.
 */
import type { PageTranslating } from '@lumivane/core/channels';
import { translateInPlace } from '../../text/paragraphs/index.ts';
import { createReading } from './reading.ts';
import { fill, say, translate } from './requests.ts';
import { followSubtitles } from './subtitles.ts';

const isMain = self === top;

function whenParsed(run: () => void): void {
  if (document.readyState === 'loading') addEventListener('readystatechange', run, { capture: true, once: true });
  else run();
}

function createTranslation() {
  let wanted: PageTranslating;
  let running = '';
  let inPlace: ReturnType<typeof translateInPlace> | undefined;
  let endSubtitles: (() => void) | undefined;

  function apply(): void {
    const { origin, lang, engine, hover, subtitles } = wanted;
    const all = origin === location.origin;
    const kind = JSON.stringify([all, hover && !all, lang, engine]);
    if (isMain && kind !== running) {
      running = kind;
      inPlace?.end();
      inPlace = undefined;
      if (all || hover)
        inPlace = translateInPlace(document.body ?? document.documentElement, {
          ...{ lang, all, hover: !all, mode: 'closed' },
          translate: (items, hover) => translate(items, { hover }),
        });
    }
    inPlace?.restyle(wanted);
    endSubtitles?.();
    endSubtitles = subtitles ? followSubtitles(lang, subtitles) : undefined;
  }

  return (settings: PageTranslating) => {
    wanted = settings;
    whenParsed(apply);
  };
}

function pause(): void {
  for (const media of document.querySelectorAll<HTMLMediaElement>('video, audio')) media.pause();
}

// A page can give the window a property of any name through an element's id, but not one of its own.
if (!Object.hasOwn(globalThis, '__jxTr'))
  Object.assign(globalThis, {
    __jxTr: { configure: createTranslation(), fill, pause, ...(isMain && createReading()) },
  });
if (isMain) whenParsed(() => say({ ready: true }));
