/*
 * Draws the settings page: a list of groups at the side and, next to it, either one group or what
 * a search has found. The open group comes from the place, while the search words live in this
 * component. As long as there are words, Found stands in for the group, and emptying the field
 * brings the group back. Groups and sections can carry hooks of their own that decide whether they
 * show.
 */
import { useQuery } from '@tanstack/react-query';
import { Search } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { useActions } from '../actions/keyboard';
import { Field } from '../components/basics/Field';
import { classes } from '../components/classes';
import { Bones } from '../components/states/Bones';
import { Quiet } from '../components/states/Quiet';
import { useSettings } from '../data/useSettings';
import { goTo } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';
import { versionQuery } from '../updates/versionQuery';
import { findSettings, settingsGroups } from './catalogue';
import type { SettingsGroup, SettingsSection } from './setting';

/** Everything that can be set, by subject or by what one looks for. */
export function SettingsStage({ place }: { place: Place }) {
  const [words, setWords] = useState('');
  // Kept as state and not in a ref object: React hands the element to setField when it mounts, and
  // the page draws again, so the action below closes over the real input. Until then it is null
  // and the action does nothing.
  const [field, setField] = useState<HTMLInputElement | null>(null);
  // Until the version is known this counts as no dev build, so the groups for development join the
  // list only once the answer is there.
  const groups = settingsGroups(useQuery(versionQuery).data?.buildVariant === 'dev');
  // A tab that is missing or names no listed group falls back to the first one. With 'cloud'
  // wanted outside a dev build, that is integrations.
  const open = groups.find(({ id }) => id === place.tab) ?? groups[0];
  const isKnown = useSettings() !== undefined;
  useActions([
    { id: 'settings.find', label: 'Find a setting', keys: 'mod+f', icon: Search, run: () => field?.focus() },
  ]);

  const goToGroup = (id: string) => {
    // Words win over the open group, so without this the search results would stay on screen after
    // a group was chosen.
    setWords('');
    goTo({ view: 'settings', tab: id });
  };
  const head = (
    <SheetHead
      title="Settings"
      facts={
        <Field
          ref={setField}
          label="Find a setting"
          placeholder="Find a setting"
          type="search"
          icon={Search}
          keys={words ? undefined : 'mod+f'}
          className="find-setting"
          value={words}
          onChange={({ currentTarget }) => setWords(currentTarget.value)}
        />
      }
    >
      <span className="dim wide-only">Changes are kept at once</span>
    </SheetHead>
  );
  return (
    <Sheet head={head}>
      <div className="split settings">
        <nav className="files" aria-label="Settings">
          {groups.map(({ id, name }) => {
            // During a search no group is marked, since the results can come from several.
            const isOpen = !words && id === open?.id;
            return (
              <button
                key={id}
                type="button"
                className={classes('file', isOpen && 'on')}
                aria-current={isOpen || undefined}
                onClick={() => goToGroup(id)}
              >
                {name}
              </button>
            );
          })}
        </nav>
        {!isKnown ? (
          <Bones />
        ) : words ? (
          <Found groups={groups} words={words} />
        ) : (
          open && <Group key={open.id} group={open} />
        )}
      </div>
    </Sheet>
  );
}

/**
 * useMissing is a hook, and a different one for each group. The key given to Group mounts it
 * afresh when the group changes, so one instance never switches between hooks. What useMissing
 * returns replaces all the sections.
 */
function Group({ group: { name, sections, useMissing = () => null } }: { group: SettingsGroup }) {
  const missing = useMissing();
  if (missing) return missing;
  return (
    <div className="settings-page" role="region" aria-label={name}>
      <div>{sections.filter(({ isBeside }) => !isBeside).map(toSection)}</div>
      <div>{sections.filter(({ isBeside }) => isBeside).map(toSection)}</div>
    </div>
  );
}

const toSection = (section: SettingsSection) => <Section key={section.title} {...section} />;

/**
 * useIsShown has to run before the early return and may differ between sections, which is why each
 * Section is keyed by its title. Titles within one column must therefore differ.
 */
function Section({ title, about, Head, settings, useIsShown = () => true }: SettingsSection) {
  const isShown = useIsShown();
  if (!isShown) return null;
  return (
    <section>
      <header className="h4">
        <h2>{title}</h2>
        <span className="grow" />
        {Head && <Head />}
      </header>
      {about && <p className="dim">{about}</p>}
      {settings.map(({ id, Entry }) => (
        <Entry key={id} />
      ))}
    </section>
  );
}

function Found({ groups, words }: { groups: readonly SettingsGroup[]; words: string }) {
  // The deferred words may trail the field for a moment, which keeps typing quick while the
  // results are worked out.
  const found = findSettings(groups, useDeferredValue(words));
  if (found.length === 0) {
    return (
      <Quiet title="No setting is called that" about="Try another word, or look through the subjects." />
    );
  }
  // Results stand in the order of the groups, not of the matches. Sections are compared by
  // identity, which works because findSettings passes on the very objects it was given.
  return (
    <div className="settings-page found" role="region" aria-label="Found settings">
      <div>
        {groups.flatMap((group) =>
          group.sections
            .filter((section) => found.some((one) => one.section === section))
            .map((section) => (
              <Section
                key={`${group.id} ${section.title}`}
                title={`${group.name}: ${section.title}`}
                settings={found.filter((one) => one.section === section).map(({ setting }) => setting)}
              />
            )),
        )}
      </div>
    </div>
  );
}
