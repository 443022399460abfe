import { tx } from '@lumivane/core/i18n';
import { type ReactNode, useEffect, useLayoutEffect } from 'react';
import { markShell, useTitleStrip } from '../../frame/app/index.ts';
import {
  installAppearance,
  installFontLoader,
  probeHighlightSupport,
  setAppearancePlatform,
} from '../../kit/appearance/index.ts';
import { followComposing, installMenuClamp, installMenuFitting } from '../../kit/controls/index.ts';
import { installGlass } from '../../kit/glass/index.ts';
import { type Platform, useCutOff } from '../../kit/platform/index.ts';
import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { installCardFonts } from '../card-fonts/index.ts';
import { allSaved } from './closing.ts';
import { SaveFailure } from './text/SaveFailure.tsx';

interface QuickFrameProps {
  platform: Platform;
  /** The file's name; empty while it is not known yet. */
  name: string;
  error?: string | null;
  children?: ReactNode;
}

/** The window of a single file: the application's look, and a title where the system shows none. */
export function QuickFrame({ platform, name, error, children }: QuickFrameProps) {
  const hasHead = useTitleStrip();
  const failed = tx('打不开这个文件');
  const cutOff = useCutOff(platform);

  // Before the first paint, so that the page never shows in another look than the chosen one.
  useLayoutEffect(() => {
    const stopMarks = markShell(platform);
    installAppearance();
    setAppearancePlatform(platform);
    for (const install of [
      installFontLoader,
      installMenuClamp,
      installMenuFitting,
      probeHighlightSupport,
      followComposing,
      installGlass,
    ])
      install();
    const stopFonts = installCardFonts();
    return () => {
      stopMarks();
      stopFonts();
    };
  }, [platform]);

  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.defaultPrevented || !matchShortcut(event, 'web.closeTab')) return;
      event.preventDefault();
      void platform.closeWindow?.();
    };
    window.addEventListener('keydown', onKey);
    const stop = platform.onMenu?.(async (command) => {
      if (command === 'close' && (await allSaved())) await platform.closeWindow?.();
    });
    return () => {
      window.removeEventListener('keydown', onKey);
      stop?.();
    };
  }, [platform]);

  return (
    <div className={hasHead ? 'qmd qopen has-head' : 'qmd qopen'}>
      {hasHead && <header className="qmd-head">{name}</header>}
      <main className="qmd-body">
        {cutOff && <SaveFailure reason={cutOff} closing={false} />}
        {error ? (
          <div className="empty" role="alert">
            <strong>{failed}</strong>
            {error !== failed && <p>{error}</p>}
          </div>
        ) : (
          children
        )}
      </main>
    </div>
  );
}
