// Not built yet: touring coaches that stand in a coach park. Their group is there, and empty.
import { Group, type Object3D } from 'three';

export type ParkedCoach = { x: number; y?: number; z: number; yaw: number; color?: number };

export function createParkedCoaches(parent: Object3D, _placements: readonly ParkedCoach[]): Group {
  const group = new Group();
  group.name = 'Parked touring coaches · illustrative';
  group.userData.count = 0;
  parent.add(group);
  return group;
}
