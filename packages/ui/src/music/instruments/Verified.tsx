/*
 * Shows how the last file check of one pack stands: nothing before a check, then a running note,
 * an error, an intact result, or the counts of bad files with a repair button.
 */
import { tx } from '@lumivane/core/i18n';
import { libraryErrorText } from './errors.ts';
import { repairPack, useVerifying } from './verify.ts';

/** What the last check of a pack's files found. */
export function Verified({ pack }: { pack: string }) {
  const check = useVerifying((state) => state[pack]);
  if (!check) return null;
  if (check.state === 'running') return <span role="status">{tx('校验中')}</span>;
  if (check.state === 'failed') return <span role="status">{libraryErrorText(check.error)}</span>;
  // Only a finished check has counts, so the running and failed states must return first.
  const { missing, corrupted } = check;
  if (missing + corrupted === 0) return <span role="status">{tx('完好')}</span>;
  return (
    <span role="status" className="mu-lib-bad">
      {tx('缺 {a} 个、坏 {b} 个', { a: missing, b: corrupted })}
      <button type="button" className="btn s" onClick={() => void repairPack(pack)}>
        {tx('修复')}
      </button>
    </span>
  );
}
