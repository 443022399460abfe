/*
 * Puts the plan together: the stage cards, the brief's form and the import from a reference song.
 * While it is shown, it keeps the brief and the stage current by reading both at once and again
 * whenever the engine or the song's data signals a change. The readings land in shared stores,
 * from which the form and this page's error notice and import button draw. Without the engine's
 * stage capability, it shows only the reason and reads nothing.
 */
import './plan.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { FileAudio } from 'lucide-react';
import { useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { planCards } from '../places/index.ts';
import { canRunMusicTools, musicClient, useMissingCapability } from '../session/index.ts';
import { BriefForm } from './BriefForm.tsx';
import { importReferenceSeed, loadBrief, saveBrief, useBriefStore } from './brief.ts';
import { BriefViewCard, ExitCheckCard, SeedCard, SingabilityCard, StagesCard } from './cards.tsx';
import { refreshStage } from './stages.ts';

/** What a stage lacks is asked again once the song rests for so long. */
const REST_MS = 1000;

/** What the user wants of the song, and how far the agents are with it. */
export function PlanPage({ project }: { project: ProjectClient }) {
  const missing = useMissingCapability('stages');
  const canPick = useAppStore((app) => app.platform?.music?.deliver?.pickReference !== undefined);
  const seedBusy = useBriefStore((brief) => brief.seedBusy);
  const saveError = useBriefStore((brief) => brief.saveError);
  useEffect(() => {
    if (missing !== null) return undefined;
    // May run again before an earlier reading is answered: loadBrief counts its readings and takes
    // only the latest reply. It also saves edits that are still waiting.
    const look = () => {
      void loadBrief();
      void refreshStage();
    };
    look();
    let rest: ReturnType<typeof setTimeout> | undefined;
    // A record event for this song and a return to ready are answered at once. Changes in the
    // mirror may come in quick succession, so they wait for a pause.
    const ends = [
      musicClient().onEvent((event) => {
        if (event.ev === 'record' && event.project === project.handle) look();
      }),
      project.onStatus((status) => status === 'ready' && look()),
      project.mirror.subscribe(() => {
        // Each change starts the wait anew: changes at 0, 300 and 900 ms lead to one reading at
        // 1900 ms.
        clearTimeout(rest);
        rest = setTimeout(look, REST_MS);
      }),
    ];
    // The timer has to go as well as the subscriptions, or a pending reading would still run after
    // the page has closed or changed projects.
    return () => {
      clearTimeout(rest);
      for (const end of ends) end();
    };
  }, [missing, project]);
  // Stands below the hooks, because React needs them called in the same order at every rendering.
  if (missing !== null) return <p className="mu-br mu-dl-note">{missing}</p>;
  return (
    <div className="mu-br">
      <StagesCard project={project} />
      <ExitCheckCard />
      <SingabilityCard project={project} />
      {planCards.all().map(({ id, component: Card }) => (
        <Card key={id} project={project} />
      ))}
      <p className="mu-dl-note">{tx('写下你要的，空着的由 AI 补上。它按阶段写这首歌时，每一步都先读这里。')}</p>
      {saveError && (
        <p className="mu-dl-warn" role="alert">
          {tx('还没存进工程：{e}', { e: saveError })}{' '}
          <button type="button" className="btn s" onClick={() => void saveBrief()}>
            {tx('重试')}
          </button>
        </p>
      )}
      <BriefForm project={project} />
      <button
        type="button"
        className="btn s"
        disabled={!canPick || seedBusy || !canRunMusicTools()}
        title={tx('选一个参考曲的分析文件夹，里面有 analysis.json')}
        onClick={() => void importReferenceSeed()}
      >
        <FileAudio size={14} aria-hidden /> {tx('从参考曲开始…')}
      </button>
      <SeedCard />
      <BriefViewCard />
    </div>
  );
}
