/*
 * Draws the lower part of the separation dialog: the progress of a running job, then the estimate
 * and the result. It holds no state and draws just what it is given, so a missing job, estimate or
 * result leaves its place empty. Estimate and result share the same lists of issues and backend
 * facts.
 */
import { tx } from '@lumivane/core/i18n';
import type { Issue } from '@lumivane/core/music';
import { ExportPathLine } from '../dialogs/index.ts';
import type { AudioToolsState, BackendSummary } from '../state/index.ts';
import { backendLabel } from './registry.ts';

export function SeparationProgress({ job }: { job: AudioToolsState['sepJob'] }) {
  if (!job) return null;
  const { phase, fraction, stage, eta } = job;
  // The index starts at 0: a stage of [1, 3] reads as step 2 of 3. A job with a single step
  // doesn't mention it.
  const [index, count] = stage;
  // Facts that don't apply become false and are filtered out before joining. The time left is
  // compared with null, so 0 seconds is still shown.
  const facts = [
    phase,
    count > 1 && tx('第 {a} 步，共 {b} 步', { a: index + 1, b: count }),
    eta !== null && tx('还要 {n} 秒', { n: Math.round(eta) }),
  ];
  return (
    <div>
      <progress className="mu-mx-progress" value={fraction} max={1} aria-label={tx('进度')} />
      <small>{facts.filter(Boolean).join(' · ')}</small>
    </div>
  );
}

function Backend({ backend }: { backend: BackendSummary | null }) {
  if (!backend) return null;
  // Models without a reason add nothing, and a reason shared by several models appears once.
  const reasons = new Set(backend.models.flatMap(({ reason }) => reason ?? []));
  return (
    <small>
      {tx('加速后端')}: {[backendLabel(backend.effective), ...reasons].join(' · ')}
    </small>
  );
}

const Issues = ({ issues }: { issues: readonly Issue[] }) =>
  issues.map(({ code, message, fixHint }) => (
    <p key={code + message} className="mu-dl-warn" data-code={code}>
      {message} {fixHint && <small>{fixHint}</small>}
    </p>
  ));

/** What a job has made or why it has not, and what the next one would need. */
export function SeparationOutcome({
  result,
  estimate,
}: {
  result: AudioToolsState['sepResult'];
  estimate: AudioToolsState['sepEstimate'];
}) {
  // The estimate and the result don't exclude each other. A failed result shows only its message,
  // and a stem without a path only its name.
  return (
    <>
      {estimate && (
        <section data-sec="estimate">
          <ul className="mu-dl-list">
            {estimate.stages.map(({ name, memMb, cache }, index) => (
              <li key={index}>
                <span>{name}</span>
                <span>
                  {memMb !== null && `${Math.round(memMb)} MB`} {cache && tx('有缓存')}
                </span>
              </li>
            ))}
          </ul>
          <Issues issues={estimate.issues} />
          <Backend backend={estimate.backend} />
        </section>
      )}
      {result && !result.ok && (
        <p className="mu-dl-warn" role="alert" data-code={result.code}>
          {result.message}
        </p>
      )}
      {result?.ok && (
        <section data-sec="result">
          {result.stems.map(({ name, path }) => (
            <div key={path || name}>{path ? <ExportPathLine path={path} /> : name}</div>
          ))}
          {result.placed.length > 0 && <p>{tx('{n} 条新轨道', { n: result.placed.length })}</p>}
          <Issues issues={result.issues} />
          <Backend backend={result.backend} />
        </section>
      )}
    </>
  );
}
