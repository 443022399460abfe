/*
 * Reports on an exchange in both directions. Each file of the reply becomes either a path, with a
 * warning if it clips, or a line saying that it failed and why; below them stands what an import
 * brought, if there was one.
 */
import { tx } from '@lumivane/core/i18n';
import { ExportPathLine } from '../dialogs/index.ts';
import { INTEROP_FORMATS } from './exports.ts';
import type { InteropReply } from './run.ts';

/**
 * A format that the list doesn't know shows its own id.
 */
const shortOf = (format: string) => INTEROP_FORMATS.find(({ id }) => id === format)?.short ?? format;

function ImportResult({ r }: { r: InteropReply }) {
  const { imported, importedFrom = '' } = r;
  if (!imported) return null;
  const n = Array.isArray(imported.trackIds) ? imported.trackIds.length : 0;
  // Splits at both kinds of slash, so C:\songs\a.ustx shows as a.ustx, with the full path in the
  // tooltip. Issues are keyed by index because messages may repeat.
  return (
    <div data-sec="import-result">
      <strong title={importedFrom}>{importedFrom.split(/[/\\]/).at(-1)}</strong>
      <p>{tx('{n} 条人声轨、{m} 个音符', { n, m: imported.notes ?? 0 })}</p>
      <ul className="mu-dl-list">
        {(imported.issues ?? []).map(({ message }, index) => (
          <li key={index}>{message}</li>
        ))}
      </ul>
    </div>
  );
}

/** The files of an exchange, and what an import has brought. */
export function InteropResult({ r }: { r: InteropReply }) {
  return (
    <section data-sec="interop-result">
      {r.files.map(({ format, ok, path = '', message, clips }) => (
        <div key={format} data-file={format} data-ok={ok}>
          {ok ? (
            <>
              <ExportPathLine path={path} />
              {clips && <p className="mu-dl-warn">{tx('有削波：把总线音量调低，或选 32 bit float。')}</p>}
            </>
          ) : (
            <p className="mu-dl-warn" title={message}>
              {shortOf(format)} · {tx('没导出')}
              {message && <small> {message}</small>}
            </p>
          )}
        </div>
      ))}
      <ImportResult r={r} />
    </section>
  );
}
