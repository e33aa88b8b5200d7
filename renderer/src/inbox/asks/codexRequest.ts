/*
 * Puts a request from Codex into a question, a subject and perhaps a remark. The method named in
 * the request picks a reader from READERS, which returns the question and the lines of the
 * subject. Readers may return empty lines, since codexRequestInWords drops them before joining. A
 * method without a reader gives undefined, so a new kind of request needs an entry there.
 */
import { isRecord } from '../../../../shared/utils/isRecord';
import { counted, nameInPath } from '../../components/words';
import { patchesInWords, pathWithin, textOf } from './callText';

type Request = Readonly<Record<string, unknown>>;

interface RequestInWords {
  question: string;
  about?: string;
  subject: string;
}

/**
 * What Codex wants leave for. It sends some fifteen fields with each request, most of them ids; here stand those by
 * which a person can judge it. Undefined for the calls of other agents.
 */
export function codexRequestInWords(request: Request, folder?: string): RequestInWords | undefined {
  const read = READERS[textOf(request.appServerMethod)];
  if (!read) return undefined;
  const { question, lines } = read(request, folder);
  const { reason } = request;
  return {
    question,
    ...(typeof reason === 'string' && reason && { about: reason }),
    subject: lines.filter(Boolean).join('\n'),
  };
}

type Reader = (request: Request, folder?: string) => { question: string; lines: string[] };

const READERS: Record<string, Reader> = {
  'item/commandExecution/requestApproval': (request, folder) => {
    const { command, cwd, kind, networkApprovalContext: network, additionalPermissions } = request;
    // In a session at /shop, /shop/src becomes “in src”, /etc stays “in /etc”, and /shop itself
    // adds nothing.
    const place = typeof cwd === 'string' && cwd !== folder ? `in ${pathWithin(folder, cwd)}` : '';
    // A null command is made undefined first, because textOf would write it out as “null”.
    const lines = [textOf(command ?? undefined), place, ...permissionLines(additionalPermissions)];
    // A network request is asked about by its host, whatever its kind, and any command still
    // stands in the subject.
    if (isRecord(network)) return { question: `Connect to ${textOf(network.host)}?`, lines };
    return { question: kind === 'writeStdin' ? 'Type into a running command?' : 'Run a command?', lines };
  },
  'item/fileChange/requestApproval': ({ proposedChanges, grantRoot }, folder) => {
    const changes = Array.isArray(proposedChanges) ? proposedChanges.filter(isRecord) : [];
    const [first] = changes;
    const files =
      first && changes.length === 1 ? nameInPath(textOf(first.path)) : counted(changes.length, 'file');
    const root = typeof grantRoot === 'string' ? `From now on it may write in ${grantRoot}` : '';
    return {
      question: changes.length > 0 ? `Change ${files}?` : 'Change files?',
      lines: [patchesInWords(changes, folder), root],
    };
  },
  'item/permissions/requestApproval': ({ permissions }) => ({
    question: 'Allow more for this turn?',
    lines: permissionLines(permissions),
  }),
  'mcpServer/elicitation/request': ({ serverName, message, _meta }) => {
    // The tool's name is found only in the message: one that ends in run tool "find"? gives
    // “find”. A message of another form is itself the question.
    const tool = /run tool "(.+)"\?$/.exec(textOf(message))?.[1];
    const params = isRecord(_meta) && isRecord(_meta.tool_params) ? _meta.tool_params : {};
    return {
      question: tool ? `Use “${tool}” of ${textOf(serverName)}?` : textOf(message),
      lines: Object.entries(params).map(([name, value]) => `${name}: ${textOf(value)}`),
    };
  },
};

/**
 * Gives one line for each thing wanted: a read list of /a and /b becomes “Read /a, /b”. Null or
 * empty lists give none, and a name other than read or write is shown as it came.
 */
function permissionLines(permissions: unknown): string[] {
  if (!isRecord(permissions)) return [];
  const { network, fileSystem } = permissions;
  const files = isRecord(fileSystem) ? Object.entries(fileSystem) : [];
  return [
    isRecord(network) && network.enabled === true ? 'Use the network' : '',
    ...files.flatMap(([name, wanted]) => {
      if (!Array.isArray(wanted) || wanted.length === 0) return [];
      const paths = wanted.map((entry) => textOf(entry)).join(', ');
      return name === 'read' ? `Read ${paths}` : name === 'write' ? `Write in ${paths}` : `${name}: ${paths}`;
    }),
  ];
}
