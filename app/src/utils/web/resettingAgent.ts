import { Socket } from 'node:net';
import { TLSSocket } from 'node:tls';
import { Agent, buildConnector } from 'undici';

const connect = buildConnector({});

/**
 * Takes back what is given up. The system goes on sending a request whose connection was only closed: once its network was
 * back, a switcher would cut long after the operator has been told that it didn't.
 */
export const resettingAgent = new Agent({
  connect: (options, callback) =>
    connect(options, (...answer) => {
      const [, socket] = answer;
      if (socket instanceof Socket && !(socket instanceof TLSSocket)) resetWhenBrokenOff(socket);
      callback(...answer);
    }),
});

function resetWhenBrokenOff(socket: Socket): void {
  const { destroy } = socket;
  socket.destroy = (error) => {
    socket.destroy = destroy;
    return error ? socket.resetAndDestroy() : socket.destroy();
  };
}
