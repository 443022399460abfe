/*
 * Shows the version, size and signature state of the instrument catalogue and lets its update
 * address be edited. The typed text is local, while catalogAddress holds the saved value; leaving
 * the field or pressing Enter carries a valid change from one to the other. Checking for updates
 * is possible just while the two agree and aren't empty, so the check never runs beside an unsaved
 * edit. Its result stays until the text changes or another check begins.
 */
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { isComposing, Row, Section } from '../../kit/controls/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import {
  ADDRESS_ROOM,
  type AddressFault,
  addressFault,
  catalogAddress,
  checkCatalogUpdate,
  loadCatalogInfo,
  returnToBuiltIn,
  type UpdateResult,
  updateText,
  useCatalogSign,
} from './catalog.ts';

const faultText = (fault: AddressFault): string => (fault === 'long' ? tx('地址太长') : tx('只支持 https 地址'));

/** Where newer catalogues come from. An address is saved on leaving its field, and only a saved one is asked. */
export function CatalogUrlRow() {
  const saved = catalogAddress.use();
  const [text, setText] = useState(saved);
  const [isBusy, setBusy] = useState(false);
  const [result, setResult] = useState<UpdateResult | null>(null);
  const fault = addressFault(text);
  const save = () => {
    // A faulty address stays in the field without being saved. Spaces around the text don't count
    // as a change, since the trimmed text is what gets compared and stored.
    if (fault !== null || text.trim() === saved) return;
    catalogAddress.set(text.trim());
    // Clearing a saved address also drops back to the built-in catalogue right away, without
    // waiting for a check.
    if (text.trim() === '') void returnToBuiltIn();
  };
  const check = async () => {
    setBusy(true);
    // The former result goes first, so it can't be taken for the answer to the check now running.
    setResult(null);
    setResult(await checkCatalogUpdate());
    setBusy(false);
  };
  const told = result && updateText(result);
  return (
    <>
      <Row
        label={tx('更新地址')}
        note={
          fault ? (
            <span role="alert" className="mu-lib-bad" data-err={fault}>
              {faultText(fault)}
            </span>
          ) : (
            tx('留空 = 只用内置目录')
          )
        }
      >
        <input
          type="url"
          className="text-input mu-lib-address"
          data-f="catalogUrl"
          spellCheck={false}
          aria-label={tx('更新地址')}
          aria-invalid={fault !== null}
          placeholder={tx('内置')}
          maxLength={ADDRESS_ROOM}
          value={text}
          onChange={(event) => {
            setText(event.currentTarget.value);
            setResult(null);
          }}
          onBlur={save}
          onKeyDown={(event) => {
            // Keys typed here are kept from handlers further up the tree. An Enter that merely
            // confirms an input method's composition doesn't save.
            event.stopPropagation();
            if (event.key === 'Enter' && !isComposing(event)) save();
          }}
        />
        <button
          type="button"
          className="btn s"
          data-act="update-catalog"
          disabled={isBusy || saved === '' || fault !== null || text.trim() !== saved}
          onClick={() => void check()}
        >
          {isBusy && <LoaderCircle size={13} className="spin" aria-hidden />}
          {tx('检查更新')}
        </button>
      </Row>
      {told && (
        <p className="row mu-lib-result" role="status" data-k="catalog-result" data-state={result.state}>
          {told}
        </p>
      )}
    </>
  );
}

/** Which packs can be had, and who vouches for the list. */
export function CatalogSettings() {
  const catalog = useInstrumentBrowser((state) => state.catalog);
  const sign = useCatalogSign((state) => state.sign);
  // The void makes the effect return undefined, as React would take another return value for a
  // cleanup function.
  useEffect(() => void loadCatalogInfo(), []);
  // Without a catalogue the whole section is gone, the address row included.
  if (!catalog || catalog.source === 'none') return null;
  const isBuiltIn = catalog.source === 'builtin';
  // A signature state that hasn't arrived reads the same as one with no official keys. For the
  // built-in catalogue this text isn't used.
  const signed = sign && sign.officialKeys > 0 ? tx('已通过官方签名验证') : tx('没有官方签名');
  return (
    <Section title={tx('乐器目录')}>
      <Row label={tx('目录版本')}>
        <span className="mu-lib-value">
          {[catalog.version, tx('{n} 个包', { n: catalog.packs })].filter(Boolean).join(' · ')}
        </span>
      </Row>
      <Row label={tx('签名')}>
        <span className="mu-lib-value">{isBuiltIn ? tx('内置目录随应用发布，无需联网验证') : signed}</span>
      </Row>
      <CatalogUrlRow />
    </Section>
  );
}
