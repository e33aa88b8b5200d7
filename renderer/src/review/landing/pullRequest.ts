/**
 * Works out the web address on which a pull request begins from the remote's address alone,
 * without asking the host. webAddress reduces the remote to an origin and a path, or to undefined
 * for a local path. pullRequestPage then picks the path and parameter names by what the host is
 * called.
 */
interface PullRequest {
  branch: string;
  target: string;
  title: string;
  body: string;
}

/** The page of a repository's host on which a pull request begins. Undefined for a remote without pages. */
export function pullRequestPage(remoteUrl: string, request: PullRequest): string | undefined {
  const repository = webAddress(remoteUrl);
  if (!repository) return undefined;
  const { branch, target, title, body } = request;
  const page = (path: string, answers: Record<string, string>) =>
    `${repository}/${path}?${new URLSearchParams(answers)}`;
  const { host } = new URL(repository);
  if (host.includes('gitlab')) {
    return page('-/merge_requests/new', {
      'merge_request[source_branch]': branch,
      'merge_request[target_branch]': target,
      'merge_request[title]': title,
      'merge_request[description]': body,
    });
  }
  if (host.includes('bitbucket')) {
    return page('pull-requests/new', { source: branch, dest: target, title, description: body });
  }
  const range = [target, branch].map(encodeURIComponent).join('...');
  return page(`compare/${range}`, { expand: '1', title, body });
}

/** "git@host:owner/name.git" and "ssh://git@host/owner/name" have their pages at "https://host/owner/name". */
function webAddress(remoteUrl: string): string | undefined {
  // The short form needs a host of two characters or more, so that "C:\srv" is not taken for one.
  const [, host, path] =
    /^(?:https?|ssh|git):\/\/(?:[^/@]*@)?([^/:]+(?::\d+)?)\/(.+)$/.exec(remoteUrl) ??
    /^(?:[^/@:]+@)?([^/:]{2,}):(?!\/\/)(.+)$/.exec(remoteUrl) ??
    [];
  if (!host || !path) return undefined;
  const isWeb = remoteUrl.startsWith('http');
  // A web remote keeps its port, but 2222 in an ssh address belongs to ssh and is cut off.
  const origin = isWeb ? new URL(remoteUrl).origin : `https://${host.replace(/:\d+$/, '')}`;
  return `${origin}/${path.replace(/^\/|\/$/g, '').replace(/\.git$/, '')}`;
}
