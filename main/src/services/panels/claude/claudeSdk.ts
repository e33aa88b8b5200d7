/** What we use of the agent SDK. The build makes one file of it and leaves the rest out. */
export { query } from '@anthropic-ai/claude-agent-sdk';
