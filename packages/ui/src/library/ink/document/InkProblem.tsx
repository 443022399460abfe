/** Says, at the top of its positioned parent, what `useInkDoc` found wrong with a file. */
export const InkProblem = ({ problem }: { problem: string | null }) =>
  problem && (
    <p className="ink-problem" role="alert">
      {problem}
    </p>
  );
