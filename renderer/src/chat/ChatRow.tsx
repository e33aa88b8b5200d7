/*
 * Draws one row of a conversation. The choice falls in two steps: Content goes by the kind of row,
 * and for a row that holds an item, Item goes by the kind of item. What tells of the present
 * moment, such as isLive and waits, is passed down untouched and used only by rows of work.
 */
import { memo, type Ref } from 'react';
import type { WaitForPerson } from '../../../shared/types/conversation';
import { AskCard } from '../asks/AskCard';
import { Mark } from '../components/basics/Mark';
import { AgentTurn } from '../components/chat/AgentTurn';
import { AwayLine } from '../components/chat/AwayLine';
import { PersonTurn } from '../components/chat/PersonTurn';
import { duration } from '../components/time';
import { fileNameOf, splitMessage } from './attachments';
import type { ChatItem } from './foldTurn';
import type { Row } from './rows';
import { useWriting } from './useTranscript';
import { QuietRow, WorkRow } from './WorkRow';

interface ChatRowProps {
  row: Row;
  /**
   * Written to data-index, from which the virtualizer learns which row a measured element belongs
   * to. It must match the row's position in the list.
   */
  index: number;
  measure: Ref<HTMLElement>;
  panelId: string;
  /** Its name. */
  agent: string;
  /** The agent is at it. */
  isLive: boolean;
  /** It goes on once the person has answered. */
  isWaiting: boolean;
  lastOutputAt: number | undefined;
  waits: readonly WaitForPerson[];
}

/**
 * The memo compares props by identity. A row is skipped only if its row object, waits and measure
 * are the same ones as before, so a caller that builds them anew on each render undoes the saving.
 */
export const ChatRow = memo(function ChatRow({ row, index, measure, ...live }: ChatRowProps) {
  return (
    <div className="row" data-index={index} ref={measure as Ref<HTMLDivElement>}>
      <Content row={row} {...live} />
    </div>
  );
});

/**
 * Takes panelId and agent out of the rest, so that Item gets only what its type names.
 */
function Content({ row, panelId, agent, ...live }: Omit<ChatRowProps, 'index' | 'measure'>) {
  switch (row.kind) {
    case 'item':
      return <Item item={row.item} {...live} />;
    case 'writing':
      return <Writing panelId={panelId} />;
    case 'quiet':
      return <QuietRow {...row} agent={agent} />;
    case 'ask':
      return <AskCard ask={row.ask} />;
    case 'away': {
      const { since, until, news } = row.away;
      return (
        <AwayLine since={since} awayFor={duration(until - since)}>
          {news.join(' ')}
        </AwayLine>
      );
    }
  }
}

type ItemProps = { item: ChatItem } & Pick<ChatRowProps, 'isLive' | 'isWaiting' | 'lastOutputAt' | 'waits'>;

function Item({ item, ...live }: ItemProps) {
  switch (item.kind) {
    case 'person': {
      // The stored text of a message also carries the paths of its files. They are split off here,
      // and only the file names are shown.
      const { text, paths } = splitMessage(item.text);
      return <PersonTurn text={text} sentAt={item.sentAt} files={paths.map(fileNameOf)} />;
    }
    case 'agent':
      return <AgentTurn text={item.text} isStopped={item.isStopped} />;
    case 'work':
      return <WorkRow work={item} {...live} />;
    case 'notice':
      return (
        <div className="work">
          <span className="mg">
            <Mark kind={item.mark} isCalm />
          </span>
          <p>{item.text}</p>
        </div>
      );
  }
}

/**
 * Reads the growing text itself instead of getting it through the row, so new words need not pass
 * through the props of ChatRow.
 */
function Writing({ panelId }: { panelId: string }) {
  return <AgentTurn text={useWriting(panelId)} isStreaming />;
}
