import { TriangleAlert } from 'lucide-react';
import type { ToolIssue } from './issues.ts';

/** What the engine has to say of a request that it took. */
export const IssueList = ({ issues }: { issues: readonly ToolIssue[] }) =>
  issues.length > 0 && (
    <ul className="mu-w13-list" data-list="issues">
      {issues.map(({ code, message, severity, fixHint }, index) => (
        <li key={index} data-code={code} className={severity === 'error' ? 'bad' : undefined}>
          <TriangleAlert size={13} aria-hidden /> {message} {fixHint && <em>{fixHint}</em>}
        </li>
      ))}
    </ul>
  );
