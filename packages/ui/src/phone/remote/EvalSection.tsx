/*
 * Lets the user pick a JSON file of cases, hands them to `evalRun` and shows how many passed.
 * `portsOf` gives the run its link to the phone's apps and a place in the vault for its files.
 * Progress comes from `useEvalRun`, while the closing line or error is kept in `result` and shown
 * when nothing runs.
 */
import { tx } from '@lumivane/core/i18n';
import { type ChangeEvent, useState } from 'react';
import { cancelEval, type EvalCase, type EvalPorts, evalRun, useEvalRun } from '../../agents/evaluation/index.ts';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { Row } from '../../kit/controls/index.ts';

const folderOf = (run: string) => `.vibe/phone-evals/${run}`;

function portsOf(phone: string): EvalPorts {
  // The store is read once per run, so a run keeps the platform and vault it began with.
  const { platform, vault } = useAppStore.getState();
  const remote = platform!.remoteHost!;
  return {
    apps: remote.phoneApps,
    readApp: remote.readApp,
    async probes() {
      const apps = await remote.phoneApps();
      // The Swedish locale writes year-month-day with leading zeros, in local time and not in UTC
      // as `toISOString` would.
      return { date: new Date().toLocaleDateString('sv'), apps: apps.map(({ name }) => name).join(tx('、')), phone };
    },
    async write(run, file, text) {
      await vault!.fs.mkdir(folderOf(run));
      await vault!.fs.writeText(`${folderOf(run)}/${file}`, text);
    },
  };
}

/** Runs the cases of a file, each in a chat of its own, and says how the agent has done. */
export default function EvalSection({ phone }: { phone: string }) {
  const { running, i, n, id } = useEvalRun();
  const [result, setResult] = useState('');

  async function start(event: ChangeEvent<HTMLInputElement>): Promise<void> {
    const [file] = event.currentTarget.files ?? [];
    // The file is taken out first, because this empties the input. Without it, choosing the same
    // file again would fire no change event.
    event.currentTarget.value = '';
    if (!file) return;
    setResult('');
    try {
      // Reading and parsing sit inside the `try`, so malformed JSON ends up as text in the row,
      // like a failed run.
      const { cases, mock } = JSON.parse(await file.text()) as { cases: EvalCase[]; mock?: boolean };
      const { run, rows } = await evalRun(cases, portsOf(phone), { mock });
      const passed = rows.filter((row) => row.passed).length;
      setResult(tx('{passed} / {n} 通过，结果在 {folder}', { passed, n: rows.length, folder: folderOf(run) }));
    } catch (error) {
      setResult(cleanErrorText(error));
    }
  }

  return (
    <Row label={tx('评测')} note={running ? tx('第 {i} / {n} 个：{id}', { i, n, id }) : result}>
      {running ? (
        <button type="button" className="btn s" onClick={cancelEval}>
          {tx('停止')}
        </button>
      ) : (
        <input type="file" accept=".json" aria-label={tx('评测')} onChange={(event) => void start(event)} />
      )}
    </Row>
  );
}
