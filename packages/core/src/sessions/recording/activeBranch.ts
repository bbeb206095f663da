import type { ChatRecord } from '../records/chatRecord.ts';
import {
  type BranchPoint,
  type BranchStep,
  findCompletedTurn,
  toBranchStep,
} from '../resume/branchPoints.ts';

/** Where a conversation stands: its newest record, and what its turns began behind. */
export class ActiveBranch {
  /** The parent of the next record. */
  lastRecordUuid: string | null = null;
  /** The newest such record that is on the disk. */
  lastPersistedRecordUuid: string | null = null;
  /** For each turn the record before its prompt. */
  turnParentUuids: Array<string | null> = [];
  /** How many of these turns have their prompt on the disk. */
  private persistedTurns = 0;
  /** The first record since `takeSegmentStart`. */
  private segmentStartUuid: string | undefined;
  private currentTurn: BranchStep[] = [];

  /** Takes a record as the new head, before it is written: the next one may follow at once. */
  add(record: ChatRecord): void {
    const step = toBranchStep(record);
    if (step.opensTurn) {
      this.turnParentUuids.push(step.parentUuid);
      this.currentTurn = [];
    }
    this.currentTurn.push(step);
    this.segmentStartUuid ??= step.uuid;
    this.lastRecordUuid = step.uuid;
  }

  takeSegmentStart(): string | undefined {
    const { segmentStartUuid } = this;
    this.segmentStartUuid = undefined;
    return segmentStartUuid;
  }

  /** Called for each record in the order in which they were added, with the number of turns at that time. */
  notePersisted(uuid: string | null, turns: number): void {
    this.lastPersistedRecordUuid = uuid;
    this.persistedTurns = turns;
  }

  /** What is not on the disk will be added once more. */
  returnToPersisted(): void {
    const turns = this.turnParentUuids.slice(0, this.persistedTurns);
    this.restore(this.lastPersistedRecordUuid, turns);
  }

  /** After a failed write nothing may name a record that is not there. */
  rollBack(): void {
    this.lastRecordUuid = this.lastPersistedRecordUuid;
  }

  /** Goes back to where a turn began. What came since stays in the file as another branch. */
  rewindToTurn(turnIndex: number): void {
    const parentUuid = this.turnParentUuids[turnIndex];
    if (parentUuid === undefined) throw new RangeError(`The session has no turn ${turnIndex}.`);
    this.restore(parentUuid, this.turnParentUuids.slice(0, turnIndex));
  }

  /** Begins anew with the records of a conversation. */
  rebuild(records: readonly ChatRecord[]): void {
    this.restore(this.lastRecordUuid);
    for (const record of records) this.add(record);
    this.segmentStartUuid = undefined;
    this.notePersisted(this.lastRecordUuid, this.turnParentUuids.length);
  }

  restore(headUuid: string | null, turnParentUuids: readonly (string | null)[] = []): void {
    this.turnParentUuids = [...turnParentUuids];
    this.currentTurn = [];
    this.segmentStartUuid = undefined;
    this.lastRecordUuid = headUuid;
    this.notePersisted(headUuid, turnParentUuids.length);
  }

  /** The current turn, if the model has completed it. */
  findCompletedTurn(): BranchPoint | undefined {
    const [first] = this.currentTurn;
    return first && findCompletedTurn(this.currentTurn, first.parentUuid);
  }
}
