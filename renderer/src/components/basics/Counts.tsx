/** Lines added and removed. */
export function Counts({ added, removed }: { added: number; removed: number }) {
  // A zero side is left out: 3 and 0 give "+3", and two zeros show nothing.
  return (
    <>
      {added > 0 && <span className="add-n">+{added}</span>}
      {added > 0 && removed > 0 && ' '}
      {removed > 0 && <span className="del-n">−{removed}</span>}
    </>
  );
}
