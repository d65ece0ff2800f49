import type { Object3D } from 'three';
import { escapeHtml } from '../../core/text';
import { type EntitySource, readUserData, type SceneEntity } from '../../scene/contracts/entity';
import { followButton, locateButton } from '../../scene/selection/detail-card';
import type { SearchItem } from '../../scene/selection/search-dialog';
import type { NationalTrain } from './trains/train-pool';

const VIEW_M = 200;

function nationalTrainName({ serviceKey, serviceRow }: NationalTrain): string {
  const railway = serviceKey.startsWith('THSR/') ? '高鐵' : '臺鐵';
  return serviceRow ? `${railway} ${serviceRow.train} 次 · 往 ${serviceRow.destination}` : '列車';
}

const cardMarkup = (name: string) => `<h2 class="detail-heading">${escapeHtml(name)}</h2>
  <p class="note">依 TDX 班次推估位置</p>
  <div class="actions">${followButton('follow-national-train', '跟隨列車', { icon: 'train' })}
  ${locateButton('focus-national-train', '移至列車', { icon: 'plus' })}</div>`;

/** Makes the running trains selectable, by the keys of their services. In a hidden layer, no train can be selected. */
export function createNationalTrainEntities(root: Object3D, running: ReadonlyMap<string, NationalTrain>) {
  const findTrain = (key: string) => (root.visible ? running.get(key) : undefined);
  let isAwaitingDepartures = false;

  function findTrainEntity(id: string): SceneEntity | undefined {
    const train = findTrain(id);
    if (!train) return undefined;
    let name = nationalTrainName(train);
    function latestName(): string {
      const latestTrain = findTrain(id);
      if (latestTrain) name = nationalTrainName(latestTrain);
      return name;
    }
    return {
      kind: 'nationalTrain',
      id,
      viewDistanceM: VIEW_M,
      followName: latestName,
      position: () => findTrain(id)?.labelPosition ?? null,
      isGone: () => !isAwaitingDepartures && !findTrain(id),
      card: () => (isAwaitingDepartures || findTrain(id) ? { markup: cardMarkup(latestName()) } : null),
    };
  }

  function searchItem([id, train]: [string, NationalTrain]): SearchItem {
    return {
      id,
      type: 'nationalTrain',
      title: nationalTrainName(train),
      code: id.split('/', 1)[0],
      keywords: '鐵路 列車',
    };
  }

  return {
    entitySources: [
      { kind: 'nationalTrain', find: findTrainEntity, idOf: readUserData('nationalTrainKey') },
    ] satisfies EntitySource[],
    /**
     * Call it with true when the page becomes visible again, and with false when the first departures have loaded.
     * Meanwhile, a missing train does not count as gone, because it may come back.
     */
    setAwaitingDepartures(isAwaiting: boolean): void {
      isAwaitingDepartures = isAwaiting;
    },
    search: (): SearchItem[] => (root.visible ? Array.from(running, searchItem) : []),
  };
}
