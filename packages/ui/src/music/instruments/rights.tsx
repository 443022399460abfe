import { tx } from '@lumivane/core/i18n';
import type { LibraryPack, SoundRestriction, Tier } from '@lumivane/core/music';

const restrictionText = (restriction: SoundRestriction): string =>
  ({
    'non-commercial': () => tx('非商业'),
    'share-alike': () => tx('相同方式共享'),
    'custom-terms': () => tx('自定义条款'),
  })[restriction]?.() ?? restriction;

/** What a pack asks of whoever uses it. */
export const tierText = (tier: Tier): string =>
  ({ 1: () => tx('没有要求'), 2: () => tx('要署名'), 3: () => tx('有条款') })[tier]?.() ?? '';

/** From where a pack's files come. */
export const hostedText = (hosted: LibraryPack['source']['hosted']): string =>
  hosted === 'official-mirror' ? tx('官方镜像') : tx('原作者');

interface RightsProps extends Pick<LibraryPack, 'license'> {
  tier: Tier | null;
  restrictions?: readonly SoundRestriction[];
  /** Of the user's own folders nobody knows the rights. */
  userSupplied?: boolean;
  /** Leaves the restrictions to the tooltip, where there is little room. */
  small?: boolean;
}

/** Under which licence something is, and what that limits. */
export function Rights({ tier, license, restrictions = [], userSupplied = false, small = false }: RightsProps) {
  const limits = userSupplied ? [] : restrictions.map(restrictionText);
  const asked = userSupplied || tier === null ? [] : [tierText(tier)];
  return (
    <>
      {license && (
        <span
          className="mu-lib-license"
          data-tier={userSupplied ? 'self' : tier}
          title={[...asked, ...limits].filter(Boolean).join(' · ')}
        >
          {userSupplied ? tx('用户自备') : license}
        </span>
      )}
      {!small &&
        limits.map((limit) => (
          <span key={limit} className="mu-lib-chip">
            {limit}
          </span>
        ))}
    </>
  );
}
