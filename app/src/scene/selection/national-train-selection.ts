/*
 * Opens the detail card of a train in service and keeps it in step with the timetable. Selecting
 * looks the train up by key, hands the selection to the shared operations and fills the card,
 * whose buttons reuse the same key. The sync step compares the layer's service revision and
 * visibility with those of its last run. On a change it ends the follow or selection of a train
 * that is no longer active, or renames the card, then refreshes the search and requests a new
 * view.
 */
import type { NationalTrain } from '../../transit/national-rail/trains/train-pool';
import { findThing } from '../contracts/thing';
import type { SteeredScene } from '../start/scene-context';
import { fillDetail, nationalTrainCard } from './detail-card';
import { nationalTrainName } from './national-train';
import type { SelectionOperations } from './selection';

const VIEW_M = 200;

type SharedOperations = Pick<SelectionOperations, 'closeDetail' | 'closeNationalRailBoard'> & {
  takeSelection(type: 'nationalTrain', id: string): void;
  nameView(name: string): void;
};

/** Trains run by a timetable: one that is selected or followed may go out of service at any moment. */
export function createNationalTrainSelection(
  context: SteeredScene,
  { closeDetail, closeNationalRailBoard, takeSelection, nameView }: SharedOperations,
): Pick<SelectionOperations, 'selectNationalTrain' | 'syncNationalRailSelection'> {
  const { data, session, things, layers, follow, motion } = context;
  let revision = -1;
  let wasShown = false;

  // A hidden rail layer counts as having no trains, so hiding it ends a selection just as the end
  // of a service does.
  function activeTrain(key: string | undefined): NationalTrain | undefined {
    const rail = layers.nationalRail;
    return rail?.root.visible && key !== undefined ? rail.activeTrains.get(key) : undefined;
  }

  function selectNationalTrain(key: string): void {
    const train = activeTrain(key);
    if (!train) return;
    closeNationalRailBoard();
    takeSelection('nationalTrain', key);
    const name = nationalTrainName(train);
    // `labelPosition` is read at each call, so a later press on a card button uses the train's
    // position at that moment.
    const goThere = (keepFollow: boolean) => motion.moveCamera(train.labelPosition.toArray(), VIEW_M, keepFollow);
    fillDetail(nationalTrainCard(name), {
      'close-detail': closeDetail,
      'focus-national-train': () => goThere(false),
      'follow-national-train'() {
        if (follow.isFollowing('nationalTrain', key)) {
          // The key is looked up again before following, because the train may have left service
          // while the card was open.
          motion.stopFollow();
        } else if (activeTrain(key)) {
          motion.beginFollow(findThing(things, { kind: 'nationalTrain', id: key }));
          goThere(true);
        }
      },
    });
    nameView(name);
    goThere(true);
    motion.updateFollowStatus();
  }

  function syncNationalRailSelection(): void {
    const rail = layers.nationalRail;
    if (!rail || (rail.serviceRevision === revision && rail.root.visible === wasShown)) return;
    revision = rail.serviceRevision;
    wasShown = rail.root.visible;

    const { target } = follow;
    // The followed train is checked apart from the selected one, since the two may differ.
    if (target?.kind === 'nationalTrain' && !activeTrain(target.id)) motion.stopFollow();
    const { selection } = session;
    if (selection?.kind === 'nationalTrain') {
      const train = activeTrain(selection.id);
      if (train) {
        renameCard(nationalTrainName(train));
      } else {
        session.selection = null;
        closeDetail();
        nameView(data.meta.name);
      }
    }
    layers.searchDialog?.refresh();
    context.cameraChange.invalidate();
  }

  return { selectNationalTrain, syncNationalRailSelection };
}

function renameCard(name: string): void {
  // Matches nothing while the card is hidden, so a closed card is left as it is.
  const heading = document.querySelector('#detail:not([hidden]) > .detail-heading');
  if (heading && heading.textContent !== name) heading.textContent = name;
}
