/*
 * Shows the licenses of the sounds in the open song and the credits text to copy. Two sources feed
 * it: the audit in the browser store, which gives packs, restrictions and alternatives, and a
 * library call for the credits, repeated whenever the audit changes. Restricted tracks come first,
 * each with a few replacements that can be assigned at once or installed beforehand. The dialog
 * closes by clearing its flag in the same store.
 */
import { tx } from '@lumivane/core/i18n';
import type { Alternative, AuditResult } from '@lumivane/core/music';
import { Fragment, useEffect, useState } from 'react';
import { copyText, Modal } from '../../kit/controls/index.ts';
import { assignInstrument } from './assign.ts';
import { useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { InstallButton } from './InstallButton.tsx';
import { callLibrary } from './port.ts';
import { Rights } from './rights.tsx';

/**
 * Caps the replacements shown per track; slice keeps the first ones, so the order in which the
 * audit lists them decides what is seen.
 */
const MOST_OFFERED = 4;

/** Another instrument for a track: put on it when it is there, else installed first. */
function AlternativeRow({ trackId, alternative }: { trackId: string; alternative: Alternative }) {
  // The name is joined with the pack's name unless both are equal, which avoids showing the same
  // words twice.
  const { pack, entry, name, packName, tier, license } = alternative;
  // Sounds are keyed as pack#entry, the same form as the row keys below. A sound missing from the
  // map counts as not installed, so the row falls back to the install button, which works from
  // pack and entry alone.
  const sound = useInstrumentBrowser(({ sounds }) => sounds.get(`${pack}#${entry}`));
  return (
    <li>
      <span className="mu-lib-name">{name === packName ? name : `${name} · ${packName}`}</span>
      <Rights tier={tier} license={license} small />
      {sound?.installed ? (
        <button
          type="button"
          className="btn s"
          onClick={() => void assignInstrument(sound, { kind: 'track', trackId })}
        >
          {tx('换')}
        </button>
      ) : (
        <InstallButton spot={{ pack, entry }} instrument={sound} />
      )}
    </li>
  );
}

/** Tracks whose sounds limit what may be done with the song, and what could play there instead. */
function Restricted({ restricted }: { restricted: NonNullable<AuditResult['restricted']> }) {
  // Turns packs with tracks into one flat list of tracks that remember their pack. Two packs with
  // 2 and 1 tracks give three rows; a track that uses both packs appears under each, which is why
  // the row key includes the pack.
  const tracks = restricted.flatMap((pack) => pack.tracks.map((track) => ({ ...track, from: pack })));
  // Packs may be listed without tracks, so the flat list is tested rather than restricted itself;
  // otherwise a heading could stand over nothing.
  if (tracks.length === 0) return null;
  return (
    <section>
      <h4>{tx('受限的轨')}</h4>
      <ul className="mu-lib-licenses">
        {tracks.map(({ id, name, from, alternatives = [] }) => (
          <li key={`${from.pack}#${id}`}>
            <strong>{name}</strong>
            <span>
              {from.name} <Rights tier={3} license={from.license} restrictions={from.restrictions} />
            </span>
            {alternatives.length > 0 && (
              <ul className="mu-lib-alternatives">
                {alternatives.slice(0, MOST_OFFERED).map((one) => (
                  <AlternativeRow key={`${one.pack}#${one.entry}`} trackId={id} alternative={one} />
                ))}
              </ul>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Whose sounds the open song uses, what they ask for, and the text that names them. */
export function LicenseDialog() {
  const audit = useInstrumentBrowser((state) => state.audit);
  // Null until the first answer and after a failed one. The credits section is hidden and the copy
  // button disabled for null and for an empty text alike.
  const [credits, setCredits] = useState<string | null>(null);
  // Set and cleared by the same answer as credits, so a message and a credits text are never
  // stored together.
  const [failure, setFailure] = useState<string | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other sounds in the song, other credits
  useEffect(() => {
    // Belongs to this run of the effect alone. If the audit changes twice quickly, a slow first
    // answer must not overwrite the newer one.
    let isCurrent = true;
    void callLibrary('credits', {}, { project: true }).then((answer) => {
      if (!isCurrent) return;
      // The old text stays visible while a new request runs and is replaced only here; on failure
      // it is dropped, so stale credits can't be copied.
      setCredits(answer.ok ? answer.result.text : null);
      setFailure(answer.ok ? null : libraryErrorText(answer.error));
    });
    // Runs before the next request and on unmount, and makes the pending answer count for nothing.
    // The call itself is not cancelled.
    return () => {
      isCurrent = false;
    };
  }, [audit]);
  // Whether the dialog is open lives in the store, not here, so closing means writing the flag
  // back.
  const close = () => useInstrumentBrowser.setState({ licenseOpen: false });
  return (
    <Modal title={tx('许可与署名')} onClose={close} width={560}>
      <div className="mu-lib-audit">
        {failure && <p role="alert">{failure}</p>}
        {audit?.exportNotice && <p>{audit.exportNotice}</p>}
        {audit?.packs.length === 0 && <p>{tx('这首歌还没有用到音色')}</p>}
        <Restricted restricted={audit?.restricted ?? []} />
        {audit && audit.packs.length > 0 && (
          <section>
            <h4>{tx('用到的库')}</h4>
            <ul className="mu-lib-licenses">
              {audit.packs.map(({ id, name, tier, license, restrictions, userSupplied, tracks }) => (
                <li key={id}>
                  <strong>{name}</strong>
                  <span>
                    <Rights tier={tier} license={license} restrictions={restrictions} userSupplied={userSupplied} />
                  </span>
                  <small>
                    {tracks.map((track, index) => (
                      <Fragment key={track.id}>
                        {index > 0 && tx('、')}
                        <bdi>{track.name}</bdi>
                      </Fragment>
                    ))}
                  </small>
                </li>
              ))}
            </ul>
          </section>
        )}
        {credits && (
          <section>
            <h4>{tx('署名文本')}</h4>
            <pre className="mu-lib-credits">{credits}</pre>
          </section>
        )}
      </div>
      <div className="modal-actions">
        <button type="button" className="btn s aside" disabled={!credits} onClick={() => void copyText(credits ?? '')}>
          {tx('复制署名文本')}
        </button>
        <button type="button" className="btn p" onClick={close}>
          {tx('关闭')}
        </button>
      </div>
    </Modal>
  );
}
