import type { UpdateInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

/** What a new version brings. */
export const UpdateNotes = ({ notes, comparison }: UpdateInfo) => (
  <span className="update-notes">
    <span>{notes}</span>
    {comparison && (
      <a href={comparison} target="_blank" rel="noreferrer">
        {tx('查看全部改动')}
      </a>
    )}
  </span>
);
