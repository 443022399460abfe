/*
 * Shows the library's name and folder in the settings, with a button that starts the choice of
 * another. Name and library come from the app store, while the folder is asked of the platform and
 * kept in local state.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { Row, Section } from '../../../kit/controls/index.ts';

/** Where the library's files are, and the way to another one. */
export function LibraryPlaceSection() {
  const platform = useAppStore((app) => app.platform);
  const vault = useAppStore((app) => app.vault);
  const name = useAppStore((app) => app.vaultName);
  const chooseVault = useAppStore((app) => app.chooseVault);
  const [folder, setFolder] = useState('');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another library stands in another folder
  useEffect(() => {
    // If the platform cannot tell, the rejection is dropped and the row keeps the folder it had,
    // at first an empty one.
    platform?.currentVault().then(setFolder, () => {});
  }, [platform, vault]);
  return (
    <Section title={tx('书库位置')} note={tx('书库就是一个普通的文件夹，里面的卡片、脑图和原文都是普通文件。')}>
      <Row label={name} note={<span className="folder-path">{folder}</span>}>
        <button type="button" className="btn s" onClick={() => void chooseVault()}>
          {tx('换一个书库位置…')}
        </button>
      </Row>
    </Section>
  );
}
