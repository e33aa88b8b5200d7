/*
 * Keeps registrations and the connectors made from them in two maps under the same id. Definitions
 * can be read without making anything, while get runs the factory through make and remembers the
 * result, even a failure.
 */
import type { ConnectorDefinition } from '../../../../shared/types/persistentAgents';
import type {
  AgentConnector,
  ConnectorDeps,
  ConnectorRegistration,
} from '../../orchestrator/persistentAgents';
import { errorName } from './failures';

/** The ways of reaching agents. Each is made when it is first asked for, and anew after the feature was stopped. */
export class ConnectorRegistry {
  private readonly registrations = new Map<string, ConnectorRegistration>();
  /**
   * An entry holding undefined means that the factory threw.
   */
  private readonly connectors = new Map<string, AgentConnector | undefined>();

  constructor(private readonly deps: ConnectorDeps) {}

  register(registration: ConnectorRegistration): void {
    const { id } = registration.definition;
    // Thrown before the map is touched, so the first registration stays in force.
    if (this.registrations.has(id)) throw new Error(`The connector "${id}" is registered twice.`);
    this.registrations.set(id, registration);
  }

  list(): ConnectorDefinition[] {
    return [...this.registrations.values()].map(({ definition }) => definition);
  }

  getDefinition(id: string): ConnectorDefinition | undefined {
    return this.registrations.get(id)?.definition;
  }

  /** Undefined also for one that could not be made. */
  get(id: string): AgentConnector | undefined {
    const registration = this.registrations.get(id);
    // Asks `has`, not the value: a failed factory is then not run again on each call, until
    // disposeAll forgets it.
    if (registration && !this.connectors.has(id)) this.connectors.set(id, this.make(registration));
    return this.connectors.get(id);
  }

  disposeAll(): void {
    // Registrations stay, so a later get can make the connector again.
    this.connectors.clear();
  }

  private make({ definition, factory }: ConnectorRegistration): AgentConnector | undefined {
    try {
      return factory(this.deps);
    } catch (error) {
      const context = { connectorId: definition.id, error: errorName(error) };
      this.deps.log.warn('[persistent-agents] connector unavailable', context);
      return undefined;
    }
  }
}
