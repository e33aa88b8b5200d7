/*
 * Covers the two things needed from Git: the program itself and a name and email address for
 * commits. Both steps read the same query, so a new answer in its cache updates them together. The
 * identity step stays away until Git is found, then shows either who signs or a form to say so.
 */
import { useQuery } from '@tanstack/react-query';
import { type FormEvent, useState } from 'react';
import type { GitPrerequisite } from '../../../shared/types/gitPrerequisite';
import { gitQuery, lookAgain } from '../agentTools/agentTools';
import { Button } from '../components/basics/Button';
import { CopyLine } from '../components/basics/CopyLine';
import { EntryError } from '../components/basics/EntryError';
import { Field } from '../components/basics/Field';
import { reasonOf } from '../data/answers';
import { mainProcess } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { attempt } from '../overlays/toastMessages';
import { Step } from './Step';

const INSTALL_GIT: Record<GitPrerequisite['platform'], string> = {
  darwin: 'xcode-select --install',
  win32: 'winget install --id Git.Git -e',
  linux: 'sudo apt install git',
};

export function GitStep() {
  const { data: git } = useQuery(gitQuery);
  // No data yet is kept apart from a Git that was not found, so the install command does not show
  // up before there is an answer.
  if (!git) return <Step mark="check" markLabel="Being looked for" title="Git" />;
  if (git.binary.found) return <Step mark="done" title="Git" note={git.binary.version} />;
  return (
    <Step mark="ask" title="Git is missing">
      <p>Halvoran keeps each agent's work apart with it. Run this in a terminal, then look again.</p>
      <div className="row-x">
        <CopyLine text={INSTALL_GIT[git.platform]} label="Copy the command" />
        <Button onClick={() => attempt(lookAgain)}>Look again</Button>
      </div>
    </Step>
  );
}

export function IdentityStep() {
  const { data: git } = useQuery(gitQuery);
  if (!git?.binary.found) return null;
  const { name, email } = git.identity;
  // Only 'ready' counts as settled. Otherwise the form opens with whatever part of the identity is
  // known, and a missing part becomes '' because the fields are controlled.
  if (git.state === 'ready')
    return <Step mark="done" title="Commits are signed by" note={`${name}, ${email}`} />;
  return <IdentityForm name={name ?? ''} email={email ?? ''} />;
}

function IdentityForm(known: { name: string; email: string }) {
  // The known values are only the starting point: later props do not overwrite what the person has
  // typed.
  const [identity, setIdentity] = useState(known);
  const [refusal, setRefusal] = useState<string>();
  const save = async (event: FormEvent) => {
    event.preventDefault();
    try {
      const git = await mainProcess.gitPrerequisite.setIdentity.mutate(identity);
      // The answer is the new Git state and goes straight into the cache. If it is 'ready',
      // IdentityStep swaps this form for the finished step without asking again.
      queryClient.setQueryData(gitQuery.queryKey, git);
    } catch (error) {
      setRefusal(reasonOf(error));
    }
  };
  // A field is marked when the refusal contains its word, in lower case: a text with "email" marks
  // the second field, and one with both words marks both. Undefined instead of false leaves the
  // aria attribute out.
  const isAbout = (word: string) => refusal?.includes(word) || undefined;
  return (
    <Step mark="ask" title="Who signs the commits?">
      <p>Git knows no name yet. It is written to your global git settings.</p>
      <form className="row-x" onSubmit={(event) => void save(event)}>
        <Field
          label="Name"
          placeholder="Name"
          autoFocus
          autoComplete="name"
          className={isAbout('name') ? 'grow bad' : 'grow'}
          aria-invalid={isAbout('name')}
          value={identity.name}
          onChange={({ currentTarget }) => setIdentity({ ...identity, name: currentTarget.value })}
        />
        <Field
          label="Email address"
          placeholder="Email address"
          autoComplete="email"
          className={isAbout('email') ? 'grow bad' : 'grow'}
          aria-invalid={isAbout('email')}
          value={identity.email}
          onChange={({ currentTarget }) => setIdentity({ ...identity, email: currentTarget.value })}
        />
        <Button type="submit">Save</Button>
      </form>
      {refusal && <EntryError>{refusal}</EntryError>}
    </Step>
  );
}
