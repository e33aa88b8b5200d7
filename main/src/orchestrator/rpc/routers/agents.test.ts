/*
 * Runs the agents router against a migrated in-memory style setup of real registry and override
 * router, calling procedures directly through `createCaller`. The tests follow usage counts as a
 * workflow's tuning level changes, the answer after each kind of edit, and the codes and messages
 * of refusals. Each test builds its own project, so edits in one do not reach the next.
 */
import { expect, test } from 'vitest';
import { insertRow, migratedDatabase, recordingLogger } from '../../../../../test/builders';
import { AgentOverrideRouter } from '../../agentOverrideRouter';
import { loadBuiltInAgents } from '../../agents';
import { WorkflowRegistry } from '../../workflowRegistry';
import { createContext } from '../context';
import { agentsRouter } from './agents';

/**
 * Hands out the registry next to the caller, so a test can change a workflow behind the router and
 * read the effect through it.
 */
function agentsOfProject() {
  const db = migratedDatabase();
  insertRow(db, 'projects', { id: 1, name: 'Shop', path: '/shop' });
  const workflowRegistry = new WorkflowRegistry(db, recordingLogger());
  const context = createContext({
    db,
    workflowRegistry,
    agentOverrideRouter: AgentOverrideRouter.initialize(db),
  });
  return { workflowRegistry, agents: agentsRouter.createCaller(context) };
}

/**
 * Leaves out name, key and role, so each call adds what its procedure needs.
 */
const draft = { projectId: 1, description: 'Helps', systemPrompt: 'Help.', tools: ['Read'] };

test('the list shows who needs an agent at the levels that workflows run at', async () => {
  const { agents, workflowRegistry } = agentsOfProject();
  const usageOf = async (agentKey: string) => (await agents.get({ projectId: 1, agentKey })).usage;
  // With no override rows, the list is the built-in agents in the order in which they are loaded.
  expect((await agents.list({ projectId: 1 })).map(({ agentKey }) => agentKey)).toEqual([
    ...loadBuiltInAgents().keys(),
  ]);
  expect(await usageOf('research')).toEqual({ workflowCount: 0, usedBy: [], dispatchedBy: [] });
  // Two workflows count as users, yet `dispatchedBy` holds a single step name.
  expect(await usageOf('write-tests')).toEqual({
    workflowCount: 2,
    usedBy: ['sprint', 'ship'],
    dispatchedBy: ['Write tests'],
  });
  const sprint = workflowRegistry.listByProject(1).find(({ name }) => name === 'sprint')!;
  // At this level `sprint` no longer counts as a user of the agent, so only `ship` is left. Usage
  // is worked out anew on each read, which is why the change shows at once.
  workflowRegistry.setTuningLevel(sprint.id, 'efficient');
  expect(await usageOf('write-tests')).toMatchObject({ usedBy: ['ship'] });
});

test('each edit answers with the agent as it is now', async () => {
  const { agents } = agentsOfProject();
  // The key is derived from the new name: "My Builder" becomes `my-builder`.
  const copy = await agents.duplicate({ projectId: 1, agentKey: 'implement', newName: 'My Builder' });
  const shipped = loadBuiltInAgents().get('implement')!;
  const { systemPrompt, tools, role } = shipped;
  expect(copy).toMatchObject({
    agentKey: 'my-builder',
    isCustom: true,
    systemPrompt,
    tools,
    role,
    model: null,
  });
  // The draft gives no role, and the override still shows the one of the built-in agent.
  const upserted = await agents.upsertOverride({ ...draft, agentKey: 'implement', name: 'ignored' });
  expect(upserted).toMatchObject({ description: 'Helps', isOverridden: true, role });
  // With the override gone, the built-in prompt shows through again.
  const reset = await agents.resetOverride({ projectId: 1, agentKey: 'implement' });
  expect(reset).toMatchObject({ source: 'builtin', systemPrompt });
  // The copy had taken over the role of `implement`; an update without a role leaves it with
  // `custom`.
  const updated = await agents.updateCustom({ ...draft, agentKey: 'my-builder', enabledMcps: ['ctx7'] });
  expect(updated).toMatchObject({ role: 'custom', enabledMcps: ['ctx7'] });
  // Key and name differ here: "Third" gets the key `third`, while its name gains a prefix.
  const created = await agents.createCustom({ ...draft, name: 'Third' });
  expect(created).toMatchObject({ name: 'halvoran-third' });
  expect(await agents.deleteCustom({ projectId: 1, agentKey: 'third' })).toEqual({ agentKey: 'third' });
});

test('a refusal carries the code by which the page tells it from others', async () => {
  const { agents } = agentsOfProject();
  await agents.createCustom({ ...draft, name: 'Own' });
  const own = { projectId: 1, agentKey: 'own' };
  const implement = { projectId: 1, agentKey: 'implement' };
  // Refusals of the override router begin with their own code, put there by `rethrowAsRpcError`.
  await expect(agents.createCustom({ ...draft, name: 'Own' })).rejects.toMatchObject({
    code: 'CONFLICT',
    message: expect.stringMatching(/^duplicate_key: /),
  });
  await expect(agents.upsertOverride({ ...draft, ...implement, tools: ['Task'] })).rejects.toMatchObject({
    code: 'BAD_REQUEST',
    message: expect.stringMatching(/^forbidden_tool: /),
  });
  // The refused upsert above has stored nothing, so there is no override to reset. The router
  // makes this check itself, hence no code before the message.
  await expect(agents.resetOverride(implement)).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: 'No override exists for agent "implement" in project 1',
  });
  await expect(agents.resetOverride(own)).rejects.toMatchObject({
    code: 'BAD_REQUEST',
    message: 'Agent "own" is a custom agent — use deleteCustom, not resetOverride',
  });
  await expect(agents.updateCustom({ ...draft, ...implement, enabledMcps: [] })).rejects.toMatchObject({
    code: 'BAD_REQUEST',
    message: 'Agent "implement" is not a custom agent — use upsertOverride, not updateCustom',
  });
  await expect(agents.get({ ...own, agentKey: 'nobody' })).rejects.toMatchObject({ code: 'NOT_FOUND' });
  // An empty context gets past the user check, so the failure comes from the missing dependencies
  // and not from `UNAUTHORIZED`.
  await expect(agentsRouter.createCaller(createContext()).list({ projectId: 1 })).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
  });
});
