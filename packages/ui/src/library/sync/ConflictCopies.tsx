import { tx } from '@lumivane/core/i18n';
import { baseName, type VaultFS } from '@lumivane/core/library';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Row } from '../../kit/controls/index.ts';
import { cardName } from '../relations/index.ts';
import { openCard } from '../search/index.ts';

/** A version that lost a conflict. */
interface Copy {
  path: string;
  /** The file that it is a version of, as far as its name tells. */
  of: string;
}

const MOST = 20;

async function listCopies(fs: Pick<VaultFS, 'list'>, folder = '.conflicts'): Promise<Copy[]> {
  const entries = await fs.list(folder);
  const found = entries
    .filter(({ name }) => name !== '.DS_Store')
    .map(async ({ name, dir }) => {
      const path = `${folder}/${name}`;
      if (dir) return listCopies(fs, path);
      return [{ path, of: path.slice('.conflicts/'.length).replace(/ \(\d{4}-\d\d-\d\d \w{8}\)(?=\.\w+$|$)/, '') }];
    });
  return (await Promise.all(found)).flat();
}

/** Names the files of which another version is kept, each with the way to both versions. */
export function ConflictCopies({ count, onError }: { count: number; onError(error: unknown): void }) {
  const { vault, platform } = useAppStore.getState();
  const [copies, setCopies] = useState<Copy[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another count means other copies
  useEffect(() => {
    if (vault) listCopies(vault.fs).then(setCopies, onError);
  }, [vault, count]);
  return copies.slice(0, MOST).map(({ path, of }) => {
    const [, set, id] = /^([^/]+)\/cards\/([^/]+)\.md$/.exec(of) ?? [];
    const card = set && id ? vault?.card(`${set}/${id}`) : undefined;
    return (
      <Row key={path} label={card ? cardName(card) : baseName(of)} note={vault?.sets.get(set ?? '')?.meta.name}>
        <div className="sync-versions">
          {card && (
            <button type="button" className="btn s" onClick={() => openCard(`${set}/${id}`)}>
              {tx('打开卡片')}
            </button>
          )}
          <button type="button" className="btn s" onClick={() => platform?.reveal?.(path).catch(onError)}>
            {tx('显示另一个版本')}
          </button>
        </div>
      </Row>
    );
  });
}
