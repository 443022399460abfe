/*
 * Shows what an AAF export has produced: where the file lies, how each track went into it, and a
 * closing list of what was left out, which disappears when it is empty. It holds no state and
 * draws only from the reply it is given.
 */
import { tx } from '@lumivane/core/i18n';
import { ExportPathLine } from '../dialogs/index.ts';
import type { AafReply } from './aaf.ts';

/** The file, how each track went into it, and what it doesn't hold. */
export function AafResult({ r: { path, tracks, notCarried } }: { r: AafReply }) {
  // Any mode other than 'source' reads as rendered.
  return (
    <section data-sec="aaf-result" className="mu-dl-report">
      <ExportPathLine path={path} />
      <ul className="mu-dl-list" aria-label={tx('轨道')}>
        {tracks.map(({ trackId, name, mode, why }) => (
          <li key={trackId} data-track={trackId} data-mode={mode}>
            {name}
            <span>
              <em>{mode === 'source' ? tx('原样搬') : tx('渲染')}</em>
              {why && ` · ${why}`}
            </span>
          </li>
        ))}
      </ul>
      {notCarried.length > 0 && (
        <>
          <h4>{tx('没有带过去的')}</h4>
          <ul className="mu-dl-list">
            {notCarried.map((text) => (
              <li key={text}>{text}</li>
            ))}
          </ul>
        </>
      )}
    </section>
  );
}
