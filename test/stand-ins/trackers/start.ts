/*
 * Fills the model with two containers, three parts and six issues, then serves them on a fixed
 * port and prints what a client needs to connect. The containers come first because parts and
 * issues need their ids.
 */
import { ScriptedTrackers } from './server';

const PORT = 4790;

const trackers = new ScriptedTrackers();
const { model } = trackers;
const ferry = model.addContainer('Ferry', 'FER');
const harbour = model.addContainer('Harbour', 'HAR');
const booking = model.addPart(ferry, 'project', 'Booking');
model.addPart(ferry, 'cycle', 'Spring');
model.addPart(ferry, 'module', 'Harbours');

/**
 * The state is looked up by name, so a misspelt one throws before the server starts.
 */
const issue = (title: string, stateName: string, priority: number, more = {}) =>
  model.addIssue(ferry.id, { title, priority, stateId: model.state(ferry.id, stateName).id, ...more });
issue('Let passengers choose a cabin', 'Backlog', 2, {
  description:
    'On the way from the timetable to the payment.\n\n- inside or outside\n- with or without a window',
  partIds: [booking.id],
});
issue('Show delays on the departure board', 'Todo', 3, { assigneeId: model.me.id });
issue('Payment fails for gift cards', 'In Progress', 1, { partIds: [booking.id], assigneeId: 'user-bob' });
issue('Print tickets in two languages', 'Done', 0);
issue('Fax the passenger list', 'Canceled', 4);
model.addIssue(harbour.id, { title: 'Count the bollards' });

// Has to finish before the message is built: `origin` reads the port from the bound address, which
// exists only once the server listens.
await trackers.listen(PORT);
console.log(`The trackers listen. Connect with the key "${trackers.apiKey}", and for Plane with the workspace
"${model.workspace.slug}", in a program that was started with

  HALVORAN_TRACKER_API=${trackers.origin} npm run dev

beads needs no server: its \`bd\` is found once test/stand-ins comes first on the PATH of that program.

Ctrl-C ends them.`);
