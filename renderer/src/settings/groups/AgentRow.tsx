/*
 * Draws one row for each agent tool, with its state on this computer and a switch for its use.
 * `useToolState` supplies the mark, the note and the next step, while `useProviderAccess` supplies
 * the switch in the shape that `useEntry` takes, plus the obstacle that disables it.
 */
import {
  AGENT_PROVIDERS,
  type AgentProvider,
  isProviderVeskGated,
  resolveAgentProviderAccess,
  workingProviders,
} from '../../../../shared/agents/providers';
import { AGENT_TOOLS } from '../../agentTools/agentTools';
import { NextStep } from '../../agentTools/NextStep';
import { useToolState } from '../../agentTools/useToolState';
import { EntryError } from '../../components/basics/EntryError';
import { Mark } from '../../components/basics/Mark';
import { Switch } from '../../components/basics/Switch';
import { capitalised } from '../../components/words';
import { changeSettings } from '../../data/changeSettings';
import { useSettings } from '../../data/useSettings';
import { useEntry } from '../entries/SettingRow';
import type { Setting } from '../setting';

/** A tool that does the work: whether it is here, who is signed in, and whether it may be used. */
export function agentTool(provider: AgentProvider): Setting {
  const { name } = AGENT_TOOLS[provider];
  const Entry = () => {
    const { mark, markLabel, version, note, step } = useToolState(provider);
    const access = useProviderAccess(provider);
    const { save, row } = useEntry(access, String);
    return (
      <div className="agent-tool">
        <Mark kind={mark} label={markLabel} isCalm={!access.value} />
        <div className="grow">
          <b>{name}</b> {version && <span className="dim">{version}</span>}
          <p>{capitalised(note)}</p>
          <NextStep provider={provider} step={step} />
          {row.refusal && <EntryError>{row.refusal}</EntryError>}
        </div>
        <Switch label={`Use ${name}`} isOn={access.value} onChange={save} disabledBecause={access.obstacle} />
      </div>
    );
  };
  return { id: `agent.${provider}`, name, words: 'agent provider sign in install account', Entry };
}

function useProviderAccess(provider: AgentProvider) {
  const settings = useSettings();
  const access = workingProviders(settings);
  // True when this provider is on and all others are off. With A on and B off it holds for A,
  // which then cannot be switched off, but not for B, which can still be switched on.
  const isOnlyOne = AGENT_PROVIDERS.every((other) => access[other] === (other === provider));
  // Settings that are not there yet count as Vesk mode being off, so a gated provider stays
  // blocked until they are read.
  const isGated = isProviderVeskGated(provider) && !settings?.veskMode;
  return {
    value: access[provider],
    usual: resolveAgentProviderAccess()[provider],
    // Starts from the settings at the time of the change, not those of the last render, and
    // spreads the old record so that the other providers keep their entries.
    save: (isOn: boolean | undefined) =>
      changeSettings((now) => ({ agentProviderAccess: { ...now.agentProviderAccess, [provider]: isOn } })),
    obstacle: isGated
      ? 'Only in Vesk mode, which you find under General.'
      : isOnlyOne
        ? 'One agent has to stay on.'
        : undefined,
  };
}
