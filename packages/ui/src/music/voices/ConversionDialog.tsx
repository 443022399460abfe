/*
 * Guides the user through giving a track another voice: choosing source, target and model,
 * converting, agreeing to the voice's terms if there are any, and finishing or undoing. The work
 * and its state live in the `converting.ts` store; the components here display that state and call
 * its functions. `phase` decides which buttons are shown and whether the fields can still be
 * changed. `ConversionDialog` starts the store for the given track and model, and shows the reason
 * instead of the form if the engine cannot convert.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { DialogSelectField, MusicDialog } from '../dialogs/index.ts';
import { canRunMusicTools, useMissingCapability } from '../session/index.ts';
import type { DialogRecord } from '../state/index.ts';
import { ConversionFields } from './ConversionFields.tsx';
import {
  applyConversion,
  cancelConversion,
  confirmConversion,
  loadVoiceModel,
  startConverting,
  undoConversion,
  useConverting,
} from './converting.ts';
import { VcResultCard } from './VcResultCard.tsx';

interface DialogProps {
  project: ProjectClient;
  dialog: DialogRecord;
  onClose: () => void;
}

/**
 * Shows nothing until the store holds terms to agree to. The tick goes into the store as `agreed`,
 * which unlocks the confirm button in the form's foot.
 */
function Consent({ name }: { name: string }) {
  const consent = useConverting((state) => state.consent);
  const agreed = useConverting((state) => state.agreed);
  if (!consent) return null;
  // Texts that are missing or empty are filtered out, so no blank paragraphs appear.
  return (
    <section className="mu-dl-sec mu-vc-consent" data-sec="consent">
      <h4>{tx('「{name}」的声音有自己的条件', { name })}</h4>
      {[consent.statement, consent.text, consent.voicebankTerms].filter(Boolean).map((text) => (
        <p key={text}>{text}</p>
      ))}
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={agreed}
          onChange={({ target }) => useConverting.setState({ agreed: target.checked })}
        />
        {tx('我有权使用这个声音')}
      </label>
    </section>
  );
}

function Form({ project, onClose }: Omit<DialogProps, 'dialog'>) {
  // Takes the whole store without a selector, so the form renders again on any change in it.
  const { source, form, target, phase, status, error, result, agreed, last, models, cancelled } = useConverting();
  const { mirror } = project;
  // Instrument tracks have no voice to convert; the other kinds stay, in project order.
  const tracks = mirror.trackOrder().flatMap((id) => {
    const track = mirror.getRow('tracks', id);
    return track && track.kind !== 'instrument' ? [track] : [];
  });
  const busy = phase === 'busy';
  // Closing during a conversion also cancels it if `last` is set. In other phases the state is
  // left as it is.
  const close = () => {
    if (busy && last) cancelConversion();
    onClose();
  };
  const apply = async () => {
    await applyConversion(project);
    // The values taken at the top belong to the render before the wait, so the store is asked
    // again. A conversion that was cancelled and left no `last` has nothing to show, and the
    // dialog closes.
    const now = useConverting.getState();
    if (now.cancelled && !now.last) onClose();
  };
  // Adds one condition to what the caller asks for: the button is also disabled while music tools
  // cannot run.
  const button = (label: string, run: () => unknown, { main = false, disabled = false } = {}) => (
    <button
      type="button"
      className={main ? 'btn p' : 'btn s'}
      disabled={disabled || !canRunMusicTools()}
      onClick={() => void run()}
    >
      {label}
    </button>
  );
  // The convert button stays visible but disabled while busy, until a result arrives. Cancelling
  // is offered during a run with `last` set, undoing once such a run is no longer busy. A cancel
  // already requested disables its button.
  const foot = (
    <>
      {busy && last && button(tx('取消'), cancelConversion, { disabled: cancelled })}
      {!busy && last && button(tx('撤销换声'), () => undoConversion(project))}
      {phase === 'consent' && button(tx('确认…'), () => confirmConversion(project), { main: true, disabled: !agreed })}
      {phase === 'done' && button(tx('完成'), onClose, { main: true })}
      {(phase === 'idle' || (busy && !result)) &&
        button(tx('换声'), apply, { main: true, disabled: busy || !source || !form.model || last !== null })}
    </>
  );
  // The choices are locked as soon as the phase leaves `idle`, so that the form keeps matching the
  // conversion it describes.
  const isSet = phase !== 'idle';
  // Without a track to convert there is no form and no run to cancel, so this closes with the
  // plain `onClose`.
  if (tracks.length === 0)
    return (
      <MusicDialog name="convert" title={tx('换声')} onClose={onClose}>
        <p className="mu-dl-note">{tx('没有可换声的轨道（人声轨或音频轨）')}</p>
      </MusicDialog>
    );
  // The frame closes through `close`, which may cancel a run, while the done button calls
  // `onClose` directly because nothing is running by then.
  return (
    <MusicDialog name="convert" title={tx('换声')} onClose={close} foot={foot}>
      <DialogSelectField
        f="source"
        label={tx('轨道')}
        value={source ?? ''}
        options={tracks.map(({ id, name }) => [id, name])}
        disabled={isSet}
        onChange={(next) => useConverting.setState({ source: next })}
      />
      <DialogSelectField
        f="target"
        label={tx('换到')}
        value={target}
        options={[
          ['new', tx('新轨道')],
          ['same', tx('这条轨')],
        ]}
        disabled={isSet}
        onChange={(next) => useConverting.setState({ target: next })}
      />
      {models.length > 0 ? (
        <DialogSelectField
          f="model"
          label={tx('音色')}
          value={form.model}
          options={[['', '—'], ...models.map(({ id, name }) => [id, name] as const)]}
          disabled={isSet}
          onChange={(model) => useConverting.setState({ form: { ...form, model } })}
        />
      ) : (
        <p className="mu-dl-note">{tx('还没有音色模型')}</p>
      )}
      <div>{button(tx('导入模型…'), loadVoiceModel, { disabled: isSet })}</div>
      <details>
        <summary>{tx('细调…')}</summary>
        <ConversionFields
          parameters={form}
          info={result?.info}
          disabled={isSet}
          onChange={(change) => useConverting.setState({ form: { ...form, ...change } })}
        />
        <label className="mu-dl-check">
          <input
            type="checkbox"
            checked={form.backend === 'cpu'}
            disabled={isSet}
            onChange={({ target: { checked } }) =>
              useConverting.setState({ form: { ...form, backend: checked ? 'cpu' : undefined } })
            }
          />
          {tx('仅 CPU（可复现）')}
        </label>
      </details>
      {status && <p className="mu-dl-note">{status}</p>}
      {error && (
        <p className="mu-dl-warn" role="alert">
          {error}
        </p>
      )}
      {result && (
        <section className="mu-dl-sec" data-sec="result" aria-label={tx('结果')}>
          <h4>{result.name}</h4>
          <VcResultCard result={result} noIndex={!result.info.hasIndex} />
        </section>
      )}
      <Consent name={result?.name ?? ''} />
    </MusicDialog>
  );
}

/** Gives a track another voice. */
export function ConversionDialog({ project, dialog, onClose }: DialogProps) {
  const missing = useMissingCapability('voiceConversion');
  // The record's fields are loosely typed, so anything but a string counts as not given: null for
  // the track and an empty string for the model.
  const trackId = typeof dialog.trackId === 'string' ? dialog.trackId : null;
  const model = typeof dialog.model === 'string' ? dialog.model : '';
  // Whatever `startConverting` returns is handed to React as the effect's cleanup; dropping the
  // return by adding braces would change that. Another track or model starts it anew.
  useEffect(() => startConverting(trackId, model), [trackId, model]);
  if (missing === null) return <Form project={project} onClose={onClose} />;
  return (
    <MusicDialog name="convert" title={tx('换声')} onClose={onClose}>
      <p className="mu-dl-note">{missing}</p>
    </MusicDialog>
  );
}
