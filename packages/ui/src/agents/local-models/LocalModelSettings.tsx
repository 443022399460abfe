/*
 * Puts the local model page together: installed models, downloads, the engine settings and the
 * search dialog. A single status, asked again every two seconds and whenever the models change,
 * feeds every part, so the rows need no requests of their own to stay current.
 */
import './local-models.css';

import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { Row, Section } from '../../kit/controls/index.ts';
import { DownloadRow } from './DownloadRow.tsx';
import { EngineSection } from './EngineSection.tsx';
import { Failure } from './facts.tsx';
import { HubDialog } from './HubDialog.tsx';
import { InstalledRow } from './InstalledRow.tsx';
import { type LocalService, localService, useLocalAnswer } from './service.ts';

/**
 * Declared once at module level, since a new function per render would restart the asking each
 * time.
 */
const askStatus = (local: LocalService) => local.status();

export default function LocalModelSettings() {
  const local = localService();
  const { value: status, error } = useLocalAnswer(askStatus, 2000);
  const [searching, setSearching] = useState(false);
  // Without a service nothing is asked and the page stays empty. A failed refresh brings an error
  // and no value, so the error replaces the page until a later refresh succeeds.
  if (!local || !status) return <Failure text={error} />;
  // Paused and failed jobs stay listed, as they can still be resumed. The rows below run from the
  // last job to the first.
  const unfinished = status.jobs.filter(({ state }) => state !== 'done' && state !== 'cancelled');
  return (
    <>
      <Section
        title={tx('本地模型')}
        note={tx('本地模型在这台电脑上运行，不需要账号和网络。在模型菜单里选中它，它就会自己加载。')}
      >
        {status.models.map((model) => (
          <InstalledRow key={model.path} local={local} model={model} status={status} />
        ))}
        {unfinished.toReversed().map((job) => (
          <DownloadRow key={job.id} local={local} job={job} />
        ))}
        <Row label={tx('添加本地模型')} note={tx('从公开的模型库 Hugging Face 下载')}>
          <button type="button" className="btn s" onClick={() => setSearching(true)}>
            {tx('查找模型…')}
          </button>
        </Row>
      </Section>
      <EngineSection local={local} status={status} />
      {searching && (
        <HubDialog local={local} mlxSupported={status.engines.mlxSupported} onClose={() => setSearching(false)} />
      )}
    </>
  );
}
